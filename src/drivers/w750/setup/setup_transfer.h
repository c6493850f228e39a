#pragma once

// The controller's setup, from and to the file in which it keeps it. The device must not be open. GUI thread, except
// for a quiet download.

#include "drivers/kit/driver_call.h"
#include "drivers/w750/w750_layout.h"

/// The path of one of the controller's own files, as its FTP server knows it.
QString MakeControllerPath(const W750DeviceInfo& settings, const QString& fileName);

/// Has the controller write its setup, and fetches it into the file that the block names. Sets the block's status. A
/// quiet block gets the reason of a failure as its text; otherwise the user is told.
void W750DownloadSetupImage(DeviceCommandBlock& block);

/// `DEV_CMD_SETUP_EXPORT`
DeviceStatus ReceiveW750Setup(const DriverCall& call);
/// `DEV_CMD_SETUP_RESTORE`
DeviceStatus SendW750Setup(const DriverCall& call);

/// The units from the controller's setup, if the device uses that: none otherwise. Any thread but the measurement
/// thread.
DeviceStatus ReadW750SetupUnits(const DriverCall& call, W750SetupUnits& units);
