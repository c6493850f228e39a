#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/pms/pms_settings.h"

/// The PMS particle counters, over Modbus TCP or on a serial line.
class PMSDriver : public DriverWithSettings<PMSDeviceInfo> {
public:
    PMSDriver() : DriverWithSettings("PMS", {DeviceType::PMS}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
