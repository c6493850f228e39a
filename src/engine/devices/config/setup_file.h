#pragma once

// Setup files hold an instrument's own configuration, behind a short header that names the device type. Drivers call
// these while they serve a setup command, on that command's thread.

#include "engine/devices/commands/device_command.h"
#include "engine/devices/table/device_id.h"

#include <QByteArray>
#include <QString>

#include <optional>

namespace platform {
class File;
}
struct DeviceCommandBlock;

/// `local` is the driver's settings text. The caller writes the data behind the header.
bool WriteDeviceSetupHeader(platform::File& file, DeviceType type, const std::optional<QByteArray>& local = {});
/// Header and data as a whole file. A failure leaves an existing file as it was.
bool WriteDeviceSetupFile(const QString& path, DeviceType type, QByteArrayView data);
/// `DEV_STATUS_CONTINUE` with the file at its first data byte, which is the very first in a file without a header;
/// `DEV_STATUS_OTHER_DEVICE_TYPE`; or `DEV_STATUS_EXCEPTION` for a header without an end.
DeviceStatus ReadDeviceSetupHeader(platform::File& file, DeviceType type, QByteArray* local = nullptr);
/// The data of a setup file in memory; nothing when it has no "setup data:" line.
std::optional<QByteArrayView> FindDeviceSetupData(QByteArrayView text);
/// Tells the user when it is no setup of the type.
bool CheckDeviceSetupFile(const QString& path, DeviceType type);

struct SetupStoreOptions {
    QString extension = {}; ///< Empty: that of the device's type.
    qint64 offset = 0;      ///< Where the setup starts in the source.
    bool choose = false;    ///< Asks even when the device has a locked setup file.
};

/// Ends a setup export by the block's status: stores the setup read into `source` under the name that the user chooses
/// or the device is locked to, and leaves that in `fileName`; or reports that the device is not ready.
void AskDeviceSetupFileName(DeviceCommandBlock& block, const QString& source, const SetupStoreOptions& options = {});

enum class SetupPurpose {
    Receive = 0,
    Send = 1,
    Edit = 2,
    Save = 3,
    Lock = 4
};

/// Lets the user pick a setup file for the device. Empty when cancelled.
QString GetDeviceFileFilter(int index, SetupPurpose purpose);
