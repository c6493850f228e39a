#pragma once

#include "drivers/easybus/easybus_settings.h"
#include "drivers/kit/polled_driver.h"

/// Measuring modules on an EASYBUS line. Those with a data logger fill the gaps that an interruption leaves.
class EasybusDriver : public PolledDriver<EBDeviceSettings> {
public:
    EasybusDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    ScanRoom RoomForScans(const DriverCall& call) const override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
