#pragma once

#include "drivers/kit/polled_driver.h"
#include "drivers/umb/umb_settings.h"

/// Weather and road sensors that speak the UMB protocol, usually on an RS-485 line.
class UMBDriver : public PolledDriver<UMBDeviceSettings> {
public:
    UMBDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;

    DriverAnswer OtherCommand(const DriverCall& call) override;
};
