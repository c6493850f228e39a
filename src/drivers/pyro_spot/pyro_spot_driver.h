#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/pyro_spot/pyro_spot_settings.h"

/// Pyrometers that speak Modbus, on a multi-drop line or on the network.
class PyroSpotDriver : public DriverWithSettings<PyroSpotSettings> {
public:
    PyroSpotDriver() : DriverWithSettings("PyroSpot", {DeviceType::PyroSpot}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
};
