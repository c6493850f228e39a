#pragma once

#include "drivers/kit/polled_driver.h"
#include "drivers/senso_torq/senso_torq_quantities.h"
#include "engine/devices/table/device_types.h"

/// Which quantities are measured. Only the configuration file can change that.
struct SensoTorqSettings : DriverData {
    SensoTorqSettings() { isOn.fill(true); }

    std::array<bool, SensoTorqQuantities.size()> isOn;

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};

/// The torque and power meters SensoTorq, over their text protocol.
class SensoTorqDriver : public PolledDriver<SensoTorqSettings> {
public:
    SensoTorqDriver() : PolledDriver("SensoTorq ", {DeviceType::STorq}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    ScanRoom RoomForScans(const DriverCall& call) const override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
};
