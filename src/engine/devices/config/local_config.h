#pragma once

// The "#LOCAL:" section of a device's block in the configuration file, which holds its driver's own settings.

#include <QByteArray>

inline constexpr char LocalConfigKey[] = "#LOCAL:";

/// Hands the text after the "#LOCAL:" line to the driver. What no driver takes is kept for the next save.
void ReadDeviceLocalConfig(int index, const QByteArray& text);
/// The whole section; empty when the device has none.
QByteArray FormatDeviceLocalConfig(int index);
/// Sends `DEV_CMD_FREE_DEVICE_DATA`. True when the driver released its settings object itself.
bool FreeDeviceDriverSettings(int index);
