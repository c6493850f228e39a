#pragma once

#include "drivers/kit/polled_driver.h"
#include "drivers/pwx700/pwx_settings.h"

/// The data logger PWX700 on the network. It fills gaps from the logger's memory.
class PWXDriver : public PolledDriver<PWXConfig> {
public:
    PWXDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer KeepAlive(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;

    DriverAnswer OtherCommand(const DriverCall& call) override;
};
