#pragma once

// When a running project starts, scans and stops. Measurement thread, during a `ProjectVisit`.

#include "common/time/time_value.h"

class CProject;
class DevicePoller;

/// Moves the project's times along with a clock that has jumped, so that neither a burst of scans nor a pause follows.
void FollowClockJump(CProject& project, double jump);

/// Looks at the project's start and stop conditions, and begins a scan when one is due.
void ScheduleProject(CProject& project, TimeValue clock, bool clockJumped, DevicePoller& poller);

/// The time from which `ScheduleProject` may have something to do; `clock` when every pass counts. At the end of a
/// pass.
TimeValue NextProjectWork(const CProject& project, TimeValue clock);

/// Ends the scan in progress once all of the project's devices have answered. True when that gave new values.
bool CompleteScanWhenAnswered(CProject& project);
