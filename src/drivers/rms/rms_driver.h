#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/rms/rms_push_server.h"
#include "drivers/rms/rms_settings.h"

/// The RMS loggers, which are polled, and the gateways of RMS probes. Both also report to the push server.
class RMSDriver : public DriverWithSettings<RMSDeviceSettings> {
public:
    static constexpr int Decimals = 2;

    RMSDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer FreeDeviceData(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer KeepAlive(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;

private:
    void FollowDevice(int index);

    RMSPushServer m_server;
};
