#pragma once

#include "engine/project/model/state/auto_file_state.h"

#include <optional>
#include <vector>

// Letting the user choose among a project's automatic files. GUI thread. A measurement may change the list meanwhile.

class CProject;

/// Empty when cancelled or when there is no file.
std::vector<AFInfo> SelectAutoFileRecords(const CProject& project);

/// Nothing when cancelled, when there is no file, or when the windows follow the file that is being written.
std::optional<AFInfo> SelectAutoFileRecord(const CProject& project);

/// Looks for the files again and makes the chosen one the file that is read.
void ViewAutoFileRecord(CProject& project);
