#pragma once

// The text of the device configuration file, without its CRC trailer. For device_config_file.cpp.

#include "engine/devices/config/device_config_file.h"

QByteArray FormatDeviceConfiguration();
/// False, with nothing changed, when the text is no such file or does not fit the devices in use.
bool ApplyDeviceConfiguration(const QByteArray& text, CfgLoadFlags flags);
