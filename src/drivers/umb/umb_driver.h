#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/umb/umb_settings.h"

/// Weather and road sensors that speak the UMB protocol, usually on an RS-485 line.
class UMBDriver : public DriverWithSettings<UMBDeviceSettings> {
public:
    UMBDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;

    DriverAnswer OtherCommand(const DriverCall& call) override;
};
