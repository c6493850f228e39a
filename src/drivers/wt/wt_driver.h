#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/wt/wt_settings.h"

/// The WT power meters: the older ones with text replies, and the newer ones with a choice of items and harmonics.
class WTDriver : public DriverWithSettings<WTSettings> {
public:
    WTDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer ReadLocalConfig(const DriverCall& call) override;
    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Login(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
