#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/tr7/tr7_settings.h"

/// The TR7 loggers for temperature and humidity, on the network.
class TR7Driver : public DriverWithSettings<TR7DeviceInfo> {
public:
    TR7Driver();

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
