#pragma once

#include "engine/acquisition/measurement/device_poller.h"
#include "engine/acquisition/measurement/device_upkeep.h"
#include "engine/acquisition/measurement/scan_scheduler.h"

#include <map>

/// The work of the measurement thread, and what it remembers from one pass to the next. One thread at a time.
class MeasurementLoop {
public:
    /// Publishes the clock and, unless the thread is suspended, serves every running project and device once.
    void RunPass();

    /// Nothing asks for another pass before that time, unless another thread calls `WakeMeasurement`. The time of the
    /// last pass when every millisecond counts.
    TimeValue NextPass() const { return m_nextPass; }
    /// Seconds. A clock that is set is noticed within that time.
    static constexpr double LongestRest = 0.25;

private:
    void TraceClock(TimeValue clock);
    void DetectClockJump(const RunningProjectList& projects, TimeValue clock, double precise);
    TimeValue FindNextWork(const RunningProjectList& projects, TimeValue clock) const;
    void UpdateAlarmList(bool anyScan, TimeValue clock);
    void ScheduleProjects(const RunningProjectList& projects, TimeValue clock);

    DevicePoller m_poller;
    DeviceUpkeep m_upkeep;
    TimeValue m_nextPass = 0;
    TimeValue m_previousClock = 0;
    double m_previousPass = 0; ///< in precise seconds
    double m_previousZone = 0; ///< seconds between UTC and the clock
    TimeValue m_lastTraceTime = 0;
    bool m_hasOldAlarmList = false; ///< scans have come since
    TimeValue m_alarmListTime = 0;
    /// The jumps that projects have yet to follow; a locked one does so when it is free again.
    std::map<std::weak_ptr<CProject>, ClockJump, std::owner_less<>> m_pendingJumps;
};
