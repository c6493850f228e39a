#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/watch32/watch32_settings.h"
#include "engine/devices/table/device_types.h"

/// The Watch32 measuring stations, on the network.
class Watch32Driver : public DriverWithSettings<Watch32Settings> {
public:
    Watch32Driver() : DriverWithSettings("Watch32", {DeviceType::WATCH32}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Login(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
