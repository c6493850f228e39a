#pragma once

// Commands that a QORN controller takes beside its measured values. Those with a device index wait, and open the device
// themselves.

#include "drivers/w750/qorn/qorn_configuration.h"
#include "drivers/w750/w750_detection.h"
#include "drivers/w750/w750_transport.h"
#include "engine/devices/commands/device_command.h"
#include "engine/devices/table/device_table.h"

/// `DetectQornController` for a device that is not open.
QornDetection FindQornController(int index, W750DeviceInfo& settings);

/// Tells the user how a command ended, with the name of the device if one is given.
void ShowQornResult(int result, int deviceIndex = NoDevice);
/// False, after telling the user, when the controller's program is older.
bool CheckQornVersion(const QORNIdentity& identity, float required);

/// The command with all function blocks. Nothing when the controller has no room for them, or when a number in them
/// is too large for its byte.
std::optional<QByteArray> MakeQornConfigurationCommand(const QORNConfiguration& configuration,
                                                       const W750DeviceInfo& settings);

enum class QornBackupAction {
    Stop,
    Start, ///< Also with other settings while it runs.
    TestUpload
};
QByteArray MakeQornBackupCommand(const W750DeviceInfo& settings, QornBackupAction action);
QByteArray MakeQornPasswordCommand(const QString& oldPassword, const QString& newPassword);

/// Each returns the code of the controller's answer.
int SendQornBackupCommand(int index, W750DeviceInfo& settings, QornBackupAction action);
int ChangeQornPassword(int index, W750DeviceInfo& settings, const QString& oldPassword, const QString& newPassword);

/// Sends a configuration file or a program, and reports to the user and the audit trail. GUI thread.
DeviceStatus TransferQornConfiguration(int index, const QString& path);
