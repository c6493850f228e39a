#pragma once

#include "common/time/time_value.h"

#include <QObject>
#include <QStringList>

#include <thread>

/// The link to the separate program that starts a desktop instance again when it ends without saying so, and ends one
/// that hangs while it measures. It follows the setting of the software watchdog. The service is left to the system's
/// service manager. GUI thread only.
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
    /// Every second, also while the program waits for something and only keeps its windows painted.
    void ShowSignOfLife();
    bool SendKeepAliveMessage(const QString& message) const;

    QStringList m_arguments;
    bool m_started = false;
    int m_interval = 0;
    int m_signs = 0;
    TimeValue m_measurementClock = 0;
    QObject m_guiThread;
    std::jthread m_pulse;
};
