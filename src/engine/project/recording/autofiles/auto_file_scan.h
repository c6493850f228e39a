#pragma once

#include "engine/project/model/state/auto_file_state.h"

// The list of a project's automatic files, from the disk and in its ".afi" file. Any thread. These take
// `AutoFileListLock`, and a scan `DataFileLock` before it.

class CProject;

enum class AutoFileScanMode : std::int32_t {
    Full,
    Quick,           ///< of a long list that has no new file, only the newest entries are read again
    FullWithIndexes, ///< also builds missing index files
};

struct AutoFileScan {
    bool progress = false;
    bool keepSelection = true; ///< else no file is selected for reading afterwards
    AutoFileScanMode mode = AutoFileScanMode::Full;
};

/// Brings the list up to date with the files on the disk, and returns its length.
int ScanAutoFiles(CProject& project, const AutoFileScan& scan = {});

/// Writes the list file, into the temporary folder if need be; an empty list deletes it.
void SaveAFInfo(CProject& project);

/// Replaces `list`, which may be the project's own. Returns the number of entries, or -1 when a file that the last scan
/// found is not among them.
int LoadAFInfo(CProject& project, std::vector<AFInfo>& list);

/// Keep `filesAtHome` beside a project in the alternative folder, for the program's next start.
void SaveFilesAtHome(const CProject& project);
void LoadFilesAtHome(CProject& project);
