#pragma once

// The times in which some alarm of a project was on; trends shade them. Any thread.

#include "engine/project/model/state/project_alarms.h"

class CProject;

/// Begins or extends the last of the live periods, `alarms.ranges`, while `alarms.presentNow` is set. A time of 0 is
/// not known.
void AddAlarmRange(CProject& project, TimeValue start, TimeValue end);

/// The periods of a time window, from the project's alarm files.
std::vector<AlarmRangeInfo> GetAlarmPeriods(const CProject& project, TimeValue from, TimeValue to);
