#pragma once

#include "common/flags.h"
#include "common/time/calendar.h"

#include <QString>
#include <cstdint>
#include <optional>

// Deleting recorded data. While the audit trail is on, nothing goes that was not archived first. A failure is reported
// and leaves the data as they were. GUI thread; the project's data must not be written meanwhile.

class CProject;

enum class DeleteFlag : unsigned {
    NoBackup = 0x1,
    Quiet = 0x2,      ///< the windows are neither told nor closed
    NoFollowUp = 0x4, ///< for blocks: no refresh, no clearing out of an empty project
};
using DeleteFlags = Flags<DeleteFlag>;

/// Asks whether all data or a range are to go, and for a confirmation. False too when the user declines.
bool DeleteDataRange(CProject& project, DeleteFlags flags = {});
/// The scans of the data file that is read, both ends included.
bool DeleteDataRange(CProject& project, TimeRange range, DeleteFlags flags = {});
/// Every data file, thermal image file and zero measurement.
bool DeleteAllData(CProject& project, DeleteFlags flags = {});
/// By 0-based block numbers, both included.
bool DeleteDataBlocks(CProject& project, const QString& dataFile, std::int64_t first, std::int64_t last,
                      DeleteFlags flags = {});

/// Lets a project without data that stored whole seconds store exact times and floats. Returns the record length.
int UpgradeTimeStorage(CProject& project);
