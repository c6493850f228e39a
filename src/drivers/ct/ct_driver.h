#pragma once

#include "drivers/ct/ct_settings.h"
#include "drivers/kit/polled_driver.h"
#include "engine/devices/table/device_types.h"

/// Infrared thermometers on a multi-drop line, which tell up to three temperatures, one at a time.
class CTDriver : public PolledDriver<CTDeviceSettings> {
public:
    CTDriver() : PolledDriver("CT", {DeviceType::CT}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
};
