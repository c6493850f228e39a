#pragma once

#include "common/time/calendar.h"
#include "engine/project/dataops/copying/range_copy.h"

#include <QString>
#include <optional>

// The copies that the audit trail keeps of deleted data. GUI thread. Each function gives the name of the copy, an empty
// name when the project needs none, and nothing when it failed: the data must stay then.

class CProject;

/// `dataFile` is empty for the one that is read.
std::optional<QString> BackupDataRange(CProject& project, TimeRange range, const QString& dataFile = {},
                                       std::optional<BlockSpans> blocks = {});
/// The whole file, also one without a readable block.
std::optional<QString> BackupDataFile(CProject& project, const QString& dataFile = {});
/// The project with every file that belongs to it.
std::optional<QString> BackupAllData(CProject& project);
/// The same for a project that is not open, while the trail is on. The name is as the audit record gives it.
std::optional<QString> BackupProjectFiles(const QString& path);
