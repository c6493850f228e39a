#pragma once

#include "drivers/kit/polled_driver.h"
#include "drivers/pyro_spot/pyro_spot_settings.h"
#include "engine/devices/table/device_types.h"

/// Pyrometers that speak Modbus, on a multi-drop line or on the network.
class PyroSpotDriver : public PolledDriver<PyroSpotSettings> {
public:
    PyroSpotDriver() : PolledDriver("PyroSpot", {DeviceType::PyroSpot}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
};
