#include "engine/acquisition/measurement/measurement_loop.h"

#include "common/log/log.h"
#include "common/system/main_tick_rest.h"
#include "common/system/thread_rules.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/acquisition/alarms/online_alarms.h"
#include "engine/acquisition/measurement/pass_steps.h"
#include "engine/acquisition/measurement/scan_scheduler.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/project_jobs.h"

#include <QScopeGuard>

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr int TimerTraceCategory = -9999;
/// A longer step ahead is no delay to catch up with.
constexpr double LongestDelaySeconds = 600;
/// By how much a clock that is set differs at least from the precise one, which is read at another moment.
constexpr double ShortestJumpSeconds = 1;

/// Seconds by which the clock is ahead of UTC, which is known in whole seconds only.
double ZoneOffset(TimeValue clock)
{
    return std::round((clock - GetTimeSecondsUtc()) / SecondsPerMinute) * SecondsPerMinute;
}

} // namespace

void MeasurementLoop::RunPass()
{
    AssertMeasurementThread();
    ZEL& engine = TheEngine();
    MarkStep(PassStep::Clock);
    const TimeValue clock = GetLocalTimeSeconds();
    const double precise = GetPerformanceSeconds();
    engine.PublishClock(clock);
    m_nextPass = clock;
    TraceClock(clock);
    if (!engine.BeginPass())
        return;
    const auto endPass = qScopeGuard([&engine] { engine.EndPass(); });
    const auto snapshot = engine.RunningProjects();
    const RunningProjectList& projects = *snapshot;

    DetectClockJump(projects, clock, precise);
    m_poller.BeginPass();
    m_upkeep.CheckExternalControl(projects, clock);
    MarkStep(PassStep::Outputs);
    m_upkeep.OutputProcedure(clock);
    MarkStep(PassStep::DeviceClocks);
    m_upkeep.SyncDeviceClocks(clock);
    if (engine.IsSuspended() || engine.IsPassOvertaken())
        return;

    ScheduleProjects(projects, clock);
    MarkStep(PassStep::Devices);
    m_poller.MarkDueDevices(projects, clock);
    m_poller.CallDueDevices();
    if (engine.IsSuspended() || engine.IsPassOvertaken())
        return;

    MarkStep(PassStep::Completion);
    bool anyScan = false;
    for (const auto& project : projects) {
        const ProjectVisit visit(*project);
        anyScan |= visit && CompleteScanWhenAnswered(*project, m_poller);
    }
    UpdateAlarmList(anyScan, clock);
    m_upkeep.CheckDeviceRecovery(projects, clock);
    m_upkeep.SendKeepAlives();
    ReconnectBlockedDevices();
    if (std::ranges::any_of(projects, [](const auto& project) { return HasJobsForMainTick(*project); }))
        WakeMainTick();
    if (std::ranges::none_of(projects, [](const auto& project) { return project->run.state.Has(RunState::Locked); }))
        engine.CountFullPass();
    m_nextPass = FindNextWork(projects, clock);
}

/// Nobody reads the list more often than after each pause, so faster scans share an update. It follows the last of
/// them, too.
void MeasurementLoop::UpdateAlarmList(bool anyScan, TimeValue clock)
{
    constexpr double ShortestPause = 0.19;
    m_hasOldAlarmList |= anyScan;
    if (!m_hasOldAlarmList || std::abs(clock - m_alarmListTime) < ShortestPause)
        return;
    m_hasOldAlarmList = false;
    m_alarmListTime = clock;
    UpdateAlarmMessageList();
}

TimeValue MeasurementLoop::FindNextWork(const RunningProjectList& projects, TimeValue clock) const
{
    // Inputs that start and stop projects are read and debounced in every pass.
    if (TheEngine().externalControl || !m_pendingJumps.empty())
        return clock;
    TimeValue next = std::min(clock + LongestRest, NextDeviceWork(clock));
    for (const auto& project : projects) {
        if (next <= clock)
            return clock;
        const ProjectVisit visit(*project);
        if (visit)
            next = std::min(next, NextProjectWork(*project, clock, m_poller));
    }
    return next;
}

void MeasurementLoop::TraceClock(TimeValue clock)
{
    if (std::abs(clock - m_lastTraceTime) <= 1)
        return;
    m_lastTraceTime = clock;
    if (IsTraceCategoryOn(TimerTraceCategory))
        TraceCategory(TimerTraceCategory, FormatDateTime(clock), "ZELTimer");
}

void MeasurementLoop::DetectClockJump(const RunningProjectList& projects, TimeValue clock, double precise)
{
    const TimeValue previous = std::exchange(m_previousClock, clock);
    const double elapsed = precise - std::exchange(m_previousPass, precise);
    const double zone = ZoneOffset(clock);
    const double zoneChange = zone - std::exchange(m_previousZone, zone);
    const double step = clock - previous;
    // The rest before this pass is no part of the jump, or all schedules would be late by it.
    constexpr double ClockStepsPerSecond = 1000;
    const double set = std::round((step - elapsed) * ClockStepsPerSecond) / ClockStepsPerSecond;
    const bool isLong = step < 0 || step > LongestDelaySeconds;
    if (previous == 0 || (!isLong && set < ShortestJumpSeconds))
        return;
    // To a reader of the recording, a short step ahead is a delay: formulas must not differ from what it computes.
    const ClockJump jump{elapsed > LongestDelaySeconds ? step : set, isLong ? set : 0, set - zoneChange};
    m_upkeep.FollowClockJump(jump.schedule, clock);
    for (const auto& project : projects)
        m_pendingJumps[project] += jump;
}

void MeasurementLoop::ScheduleProjects(const RunningProjectList& projects, TimeValue clock)
{
    std::erase_if(m_pendingJumps, [](const auto& pending) {
        const auto project = pending.first.lock();
        return !project || !project->IsMeasuring();
    });
    for (const auto& project : projects) {
        MarkStep(PassStep::Project);
        const ProjectVisit visit(*project);
        if (!visit)
            continue;
        const auto pending = m_pendingJumps.find(project);
        const bool jumped = pending != m_pendingJumps.end();
        if (jumped) {
            FollowClockJump(*project, pending->second, clock);
            m_pendingJumps.erase(pending);
        }
        ScheduleProject(*project, clock, jumped, m_poller);
    }
}
