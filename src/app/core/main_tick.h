#pragma once

#include "app/core/alarm_watch.h"
#include "common/time/time_value.h"
#include "features/scripting/global_schedulers.h"

#include <QTimer>

#include <atomic>

/// The heartbeat of the GUI thread: every 50 ms it turns what the worker threads have flagged and queued into work.
/// It goes on inside the event loops of dialogs, so a pass may be nested in another.
class MainTick {
public:
    MainTick();

    void Start();
    void Stop();
    /// One pass.
    void OnTimer();

    TimeValue TickTime() const { return m_tickTime; }
    AlarmWatch& Alarms() { return m_alarms; }
    /// Whether a trend was still redrawing in steps at the last pass, which locks most commands.
    bool ProjectJobsPending() const { return m_projectJobsPending; }
    /// Any thread.
    void RequestUserFileReload() { m_reloadUserFile = true; }

private:
    void ServeProjects();
    void ServeQueues();
    void ServeEverySecond();
    void TraceLoad();

    QTimer m_timer;
    AlarmWatch m_alarms;
    GlobalSchedulers m_schedulers;
    TimeValue m_tickTime = 0;
    TimeValue m_lastLoadTrace = 0;
    unsigned m_tickCount = 0;
    bool m_inProjectLoop = false;
    bool m_projectJobsPending = false;
    std::atomic<bool> m_reloadUserFile = false;
};
