#pragma once

// The setup of a recorder that hands it out in one block. Lines "EU" and "ES" open its base and its standard part. GUI
// thread, except for `ReadRecorderSetup`.

#include "drivers/kit/management/maker_setups.h"

/// From the open device, up to the last channel.
TransferResult ReadRecorderSetup(int index, const QString& lastChannel, QByteArray& setup);
/// The same with a window that shows the progress. Opens the device.
TransferResult ReceiveRecorderSetup(int index, const QString& lastChannel, QByteArray& setup);

/// The answer to `DEV_CMD_SETUP_EXPORT`. The file gets the extension.
DeviceStatus ExportRecorderSetup(const DriverCall& call, const QString& lastChannel, const QString& extension);
/// The channels' tags, of which projects take the names of their channels; nothing in a setup without any.
std::optional<QStringList> FindSetupTags(QByteArrayView setup);

/// The data of a setup file, so that even its first line follows a line end.
QByteArray RecorderSetupOf(const QByteArray& file);
bool IsDividedSetup(const QByteArray& setup);
/// Asks which part of a divided setup to send: `None` when cancelled, and nothing, after a message that names the file,
/// when the setup lacks it.
std::optional<SetupPart> AskPartOfSetup(const QByteArray& setup, const QString& path);
/// Sends one part or both of a divided setup, and has the recorder store the base part unless that failed. Of the
/// options the caller sets what the recorder may reply and how the report names the file.
TransferResult SendSetupParts(int index, const QByteArray& setup, SetupPart part, SendSetupOptions options = {});
