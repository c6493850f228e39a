#pragma once

#include "drivers/kit/polled_driver.h"
#include "drivers/sms_receiver/sms_settings.h"
#include "engine/devices/table/device_id.h"

/// Takes values from the short messages that remote stations send to a GSM modem.
class SMSDriver : public PolledDriver<SMSDeviceSettings> {
public:
    SMSDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
};
