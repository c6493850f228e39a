#pragma once

#include "common/flags.h"

class CProject;
class QString;

enum class GapImportMode {
    Automatic = 0,
    Interactive = 1,
    InteractiveWithoutEndMessage = 2,
};

enum class GapImportOption : unsigned {
    Overwrite = 0x1,  ///< every scan of the range counts as a gap
    OpenPauses = 0x2, ///< empty scans are put into pauses of more than three intervals
};

enum class GapImportResult {
    Busy = -1,      ///< another import is running
    Refused = 0,    ///< the data are another device's, or a pause could not be opened up
    Done = 1,       ///< whether or not anything was missing
    Unreadable = 2, ///< the gap data cannot be read; trying again will not help
    Failed = 3,     ///< the project's files could not be read or written
};

/// Copies a device's own readings into the recorded scans in which its channels have no value. The project may be
/// recording. GUI thread; never throws.
GapImportResult ImportGapData(CProject& project, const QString& gapProjectPath,
                              GapImportMode mode = GapImportMode::Automatic, Flags<GapImportOption> options = {});
