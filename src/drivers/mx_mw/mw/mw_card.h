#pragma once

// The unit's memory card, on which it records by itself. These talk to the open unit and wait for it.

#include "drivers/kit/driver_call.h"
#include "drivers/mx_mw/mw/mw_settings.h"

#include <optional>

class FTPConnection;

struct MWCardSpace {
    int freeKilobytes = 0;
    int totalKilobytes = 0;
};

/// Nothing without a card.
std::optional<MWCardSpace> ReadMWCardSpace(int index);
bool CheckMWCard(int index);
/// Deletes the oldest data files while there is little room. False when that cannot be told or done; the unit then
/// records as long as it can.
bool CleanupMWCard(const DriverCall& call, const MWDeviceConfig& settings);
/// Waits up to ten seconds. When the unit still does not record, the message log says so, once a day.
bool WaitForMWRecording(const DriverCall& call, MWDeviceConfig& settings);

/// A session with the unit's files. Not with the unit open: it waits.
bool OpenMWFiles(const DriverCall& call, const MWDeviceConfig& settings, FTPConnection& connection);
/// The answer to `DEV_CMD_DOWNLOAD`.
DeviceStatus DownloadMWFiles(const DriverCall& call, const MWDeviceConfig& settings);
