#pragma once

// When a running project starts, scans and stops. Measurement thread, during a `ProjectVisit`.

#include "common/time/time_value.h"

class CProject;
class DevicePoller;

/// In seconds.
struct ClockJump {
    double schedule = 0; ///< with the time that the program stood still, which no scan makes up for
    double wallClock = 0;
    double utc = 0; ///< 0 when summer time begins or ends

    ClockJump& operator+=(const ClockJump& next)
    {
        schedule += next.schedule;
        wallClock += next.wallClock;
        utc += next.utc;
        return *this;
    }
};

/// Moves the project's times along with a clock that has jumped, so that neither a burst of scans nor a pause follows.
void FollowClockJump(CProject& project, const ClockJump& jump, TimeValue clock);

/// Looks at the project's start and stop conditions, and begins a scan when one is due.
void ScheduleProject(CProject& project, TimeValue clock, bool clockJumped, DevicePoller& poller);

/// The time from which the project may have something to do, apart from an answer of its devices; `clock` when every
/// pass counts. At the end of a pass.
TimeValue NextProjectWork(const CProject& project, TimeValue clock, const DevicePoller& poller);

/// Ends the scan in progress once all of the project's devices have answered. For one that has failed before, the
/// others wait for one interval, or a bit longer than it usually takes. True when that gave new values.
bool CompleteScanWhenAnswered(CProject& project, DevicePoller& poller);
