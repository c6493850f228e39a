#pragma once

#include "common/time/calendar.h"

#include <QString>

class CProject;

/// Writes a line for each recorded scan in which some channel is at or beyond an alarm limit, into a file that the
/// user chooses. Without a range the user is asked for it; an empty `dataFile` is the project's data. True when scans
/// were read and whatever they gave was written. GUI thread.
bool ExportLimitViolations(CProject& project, TimeRange range = {}, const QString& dataFile = {});
