#pragma once

// Setup files whose data are a driver's own lines. GUI thread.

#include "drivers/kit/driver_dialogs.h"
#include "engine/devices/table/device_id.h"

#include <QByteArray>
#include <QString>

#include <optional>

/// Lets the user pick a setup file of the type to load. Empty when cancelled.
QString ChooseSetupToLoad(DeviceType type);
enum class SetupHeader {
    Optional,
    Required ///< Where any text would pass for the lines.
};

/// All behind the header. Tells the user when the file cannot be read or is no setup of the type.
std::optional<QByteArray> ReadSetupData(const QString& path, DeviceType type,
                                        SetupHeader header = SetupHeader::Optional);
/// Asks for a file name and writes the setup. Tells the user when that fails.
void SaveSetupDataAs(int index, QByteArrayView data);
/// Hands the data to the audit trail as a setup file of the device.
void ArchiveSetupData(int index, QByteArrayView data, bool dropExtension = false);
/// The `TypeCommand` of a driver whose dialog for `DEV_CMD_SETUP_EDIT` can show a file without a device.
DriverAnswer ShowSetupWithoutDevice(DeviceCommandBlock& block);
