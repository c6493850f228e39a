#pragma once

// What drivers tell the importers of their devices' files.

#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_scaling.h"

#include <vector>

/// The serial number of every GL100, which has none of its own.
inline constexpr char GL100Identifier[] = "GL100-0000";

/// The settings of a device whose files hold unscaled values: a GL100 logger or a WAGO 750 controller.
struct ScaledDeviceSettings : DriverData {
    /// Named as the channels of the file are. Any thread.
    virtual std::vector<DeviceScalingInfo> ChannelScalings() const = 0;
};
