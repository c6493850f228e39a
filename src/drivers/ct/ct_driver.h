#pragma once

#include "drivers/ct/ct_settings.h"
#include "drivers/kit/driver_with_settings.h"

/// Infrared thermometers on a multi-drop line, which tell up to three temperatures, one at a time.
class CTDriver : public DriverWithSettings<CTDeviceSettings> {
public:
    CTDriver() : DriverWithSettings("CT", {DeviceType::CT}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
};
