#pragma once

#include <QList>
#include <optional>

// Letting the user choose among a project's automatic files. GUI thread.

class CProject;

/// Indexes into the list; empty when cancelled or when there is no file.
QList<int> SelectAutoFileRecords(const CProject& project);

/// Nothing when cancelled, when there is no file, or when the windows follow the file that is being written.
std::optional<int> SelectAutoFileRecord(const CProject& project);

/// Looks for the files again and makes the chosen one the file that is read.
void ViewAutoFileRecord(CProject& project);
