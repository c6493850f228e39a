#pragma once

#include "drivers/kit/polled_driver.h"
#include "drivers/topass/topass_settings.h"
#include "engine/devices/table/device_types.h"

/// Units that answer a request with a report of all their sub-devices, channels and values.
class ToPassDriver : public PolledDriver<ToPassDeviceList> {
public:
    ToPassDriver() : PolledDriver("ToPass", {DeviceType::TOPASS}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall&) override { return DEV_STATUS_CONTINUE; }
};

/// Asks the unit for its report, outside a poll. Nothing when it cannot be opened or sends none; a report that breaks
/// off counts as far as it came. It waits for the unit.
std::optional<std::vector<ToPassDeviceInfo>> ToPassReadDeviceList(int index);
