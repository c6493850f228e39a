#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/sms_receiver/sms_settings.h"
#include "engine/devices/table/sms_receiver_type.h"

/// Takes values from the short messages that remote stations send to a GSM modem.
class SMSDriver : public DriverWithSettings<SMSDeviceSettings> {
public:
    SMSDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
};
