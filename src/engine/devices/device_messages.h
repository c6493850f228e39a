#pragma once

#include <QString>

QString FormatDeviceNotReady(int deviceIndex);
/// For a driver that cannot work with the settings of the device. Any thread.
void ShowDeviceNotConfiguredMessage(int deviceIndex);
/// After comparing a device's configuration with the program's: whether the device's is to be used. GUI thread.
bool AskReceiveDeviceConfiguration(int deviceIndex, bool different);
/// The same under another name, as for a device that turns out to be of another type.
bool AskReceiveConfiguration(const QString& name, bool different);
