#pragma once

// Moving a project to another place.

#include "common/flags.h"
#include "engine/project/model/state/auto_file_state.h"

#include <QString>

class CProject;

enum class PathChange : unsigned {
    AnnounceConfiguration = 0x1, ///< remote clients learn that the configuration changed
    PrepareMath = 0x2,
};

/// Writes the project file, under `newPath` unless that is empty; what another project left under that name is
/// deleted. The new path stays set when the write fails. GUI thread.
bool ChangeProjectPath(CProject& project, const QString& newPath, Flags<PathChange> flags = {});

/// Goes on under a free name in the alternative saving folder, once at most. Save thread.
bool RelocateToAlternativeFolder(CProject& project);
/// The automatic files that the project had at home when it went to the alternative folder, by the names that they
/// would have there. Empty when it is at home.
std::vector<AFInfo> ListFilesAtHome(const CProject& project);
/// Whether the name is one that `RelocateToAlternativeFolder` gives, or that of a file beside such a project.
bool IsRelocatedFile(const QString& path);
/// Asks for the next automatic file when a file being recorded has reached the size limit. Save thread.
void CheckDataSizeLimit(CProject& project);
