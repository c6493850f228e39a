#pragma once

// Deleting what a table of records shows. A failure is reported and leaves the data as they were. GUI thread; the
// project must not be running.

#include <QString>

#include <cstdint>

class CProject;

/// By 0-based numbers, both included. The file may be that of the zero measurements, whose list then follows.
bool DeleteRecords(CProject& project, const QString& file, std::int64_t first, std::int64_t last);
/// Of this file alone.
bool DeleteAllRecords(CProject& project, const QString& file);
