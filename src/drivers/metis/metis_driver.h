#pragma once

#include "drivers/kit/polled_driver.h"
#include "drivers/metis/metis_settings.h"
#include "engine/devices/table/device_types.h"

/// Pyrometers on a multi-drop line, which tell up to five values, one at a time.
class MetisDriver : public PolledDriver<MetisSettings> {
public:
    MetisDriver() : PolledDriver("Metis", {DeviceType::Metis}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
};
