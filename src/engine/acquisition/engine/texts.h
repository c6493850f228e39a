#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotOpenSmsDevice{1779, "Unable to open device for SMS messages!"};
inline constexpr Text OutputNotFound{1781, "Output not found: "};
inline constexpr Text CannotFindDynamicAlarmFile{1813, "Cannot find dynamic alarm file: "};
inline constexpr Text ExternalInputNotFound{2455, "Autostart/stop digital input not found\n%s"};
inline constexpr Text DeviceConfigurationDiffers{
    2801, "Device has a different configuration than defined in the device manager!\n"
          "You have to update ZELK settings before starting  measurement."};
inline constexpr Text TestingDeviceConnection{3024, "Testing device connection..."};
inline constexpr Text SuspendNotSupported{3028, "The driver for device %s does not support the suspend mode."};
inline constexpr Text InitializeAutoRunDevices{3247, "Initialize auto run devices"};
} // namespace text
