#pragma once

#include "app/core/alarm_watch.h"
#include "common/time/time_value.h"
#include "features/scripting/global_schedulers.h"

#include <QSocketNotifier>
#include <QTimer>

#include <atomic>

/// The heartbeat of the GUI thread: every 50 ms it turns what the worker threads have flagged and queued into work.
/// It goes on inside the event loops of dialogs, so a pass may be nested in another. In a service that has nothing to
/// do it comes twice a second, until `WakeMainTick`.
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
    void RequestUserFileReload();

private:
    /// However long the thread only paints, nobody may miss an alarm, and a watchdog card would restart the computer.
    void OnPainting();
    void ServeProjects();
    void ServeQueues();
    void ServeEverySecond();
    void TraceLoad();
    bool HasWork() const;
    void PlanNextPass();
    void EndRest();

    QTimer m_timer;
    QSocketNotifier m_wake; ///< enabled during a rest
    AlarmWatch m_alarms;
    GlobalSchedulers m_schedulers;
    TimeValue m_tickTime = 0;
    TimeValue m_lastLoadTrace = 0;
    double m_passStart = 0;                      ///< on the steady clock
    const QWidget* m_boxBeforeCommand = nullptr; ///< only compared
    bool m_inProjectLoop = false;
    bool m_projectJobsPending = false;
    bool m_isOftenWoken = false; ///< within the usual interval, so that a rest would only cost a further wake-up
    std::atomic<bool> m_reloadUserFile = false;
};
