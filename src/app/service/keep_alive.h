#pragma once

#include "common/time/time_value.h"

#include <QObject>
#include <QStringList>

#include <atomic>
#include <mutex>
#include <thread>

/// The link to the separate program that starts a desktop instance again when it ends without saying so, and ends one
/// whose measurement stands still. Windows that stand still are only reported. It follows the setting of the software
/// watchdog. The service is left to the system's service manager. GUI thread only.
class KeepAlive {
public:
    static constexpr auto StopMessage = "S";

    /// The arguments are those with which the program is to be started again.
    void StartKeepAlive(const QStringList& arguments);
    /// Once a second: passes on a changed interval. True when it has changed.
    bool FollowSettings();
    /// The program ends in order.
    void Stop();

    /// Whether nobody needs to be present after a crash.
    bool IsWatching() const { return m_interval > 0; }

private:
    /// Every second, on a thread of its own, as the windows may be busy.
    void TakePulse();
    /// Seconds for which the windows have handled no event.
    double WatchWindows();
    void ShowSignOfLife(bool isMeasuring);
    bool SendKeepAliveMessage(const QString& message) const;

    QStringList m_arguments;
    bool m_started = false;
    std::mutex m_lock; ///< for what is sent, and the interval with it
    int m_interval = 0;
    int m_signs = 0;
    unsigned m_fullPasses = 0;
    TimeValue m_measurementClock = 0;
    std::atomic<double> m_lastEvents = 0; ///< by the steady clock
    std::atomic<bool> m_awaitsEvents = false;
    bool m_isReported = false;
    QObject m_guiThread;
    std::jthread m_pulse;
};
