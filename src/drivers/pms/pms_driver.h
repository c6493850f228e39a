#pragma once

#include "drivers/kit/polled_driver.h"
#include "drivers/pms/pms_settings.h"
#include "engine/devices/table/device_types.h"

/// The PMS particle counters, over Modbus TCP or on a serial line.
class PMSDriver : public PolledDriver<PMSDeviceInfo> {
public:
    PMSDriver() : PolledDriver("PMS", {DeviceType::PMS}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
