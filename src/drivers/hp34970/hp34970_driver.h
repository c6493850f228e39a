#pragma once

#include "drivers/cards/card_driver.h"
#include "drivers/hp34970/hp34970_settings.h"

/// The data acquisition units 34970A, 34972A (configured as a 34970A), 34980A and DAQ970A.
class HP34970Driver : public CardDriver<HPDeviceSettings> {
public:
    HP34970Driver();

    static const std::vector<DeviceType>& Types();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer Login(const DriverCall&) override { return DEV_STATUS_CONTINUE; }
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    ScanRoom RoomForScans(const DriverCall& call) const override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
