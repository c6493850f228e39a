#include "app/service/keep_alive.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/system/pass_thread.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/settings/program/settings.h"
#include "platform/process.h"
#include "platform/shared_text_block.h"

#include <QFileInfo>

namespace {

/// Seconds. Windows that have had no event for longer are busy.
constexpr double LongestReaction = 3;

QString BlockName()
{
    return NameForWorkFolder("ZELKKA9");
}

} // namespace

void KeepAlive::StartKeepAlive(const QStringList& arguments)
{
    m_arguments = arguments;
    m_started = IsNormalMode() && !IsServiceMode();
    FollowSettings();
    if (!m_started)
        return;
    m_lastEvents = GetPerformanceSeconds();
    m_pulse = std::jthread([this](const std::stop_token& stop) {
        while (PauseUnlessStopped(stop, std::chrono::seconds(1)))
            TakePulse();
    });
}

void KeepAlive::TakePulse()
{
    const double standstill = WatchWindows();
    const bool isMeasuring = TheEngine().GetProjectCount() > 0;
    const unsigned passes = TheEngine().FullPasses();
    const bool hasScans = std::exchange(m_fullPasses, passes) != passes;
    // Windows that work may keep a project waiting, such as for a change of its settings.
    const TimeValue clock = TheEngine().PublishedClock();
    const bool isHeldUp = std::exchange(m_measurementClock, clock) != clock && standstill < LongestReaction;
    std::unique_lock lock(m_lock);
    if (m_interval < 1)
        return;
    if (!isMeasuring || hasScans || isHeldUp)
        ShowSignOfLife(isMeasuring);
    const bool standsStill = isMeasuring && standstill >= m_interval;
    lock.unlock();
    if (!std::exchange(m_isReported, standsStill) && standsStill)
        WriteLogLine(Format("The windows have not reacted for %.0lf s.", standstill));
}

double KeepAlive::WatchWindows()
{
    // Timers are not served while the windows are only painted.
    if (!m_awaitsEvents.exchange(true))
        QMetaObject::invokeMethod(
            &m_guiThread,
            [this] {
                m_lastEvents = GetPerformanceSeconds();
                m_awaitsEvents = false;
            },
            Qt::QueuedConnection);
    return GetPerformanceSeconds() - m_lastEvents;
}

void KeepAlive::ShowSignOfLife(bool isMeasuring)
{
    if (isMeasuring)
        SendKeepAliveMessage(Format("%d %d", m_interval, ++m_signs));
    else if (std::exchange(m_signs, 0) != 0)
        SendKeepAliveMessage(QString::number(m_interval));
}

bool KeepAlive::FollowSettings()
{
    const int interval = Settings()->watchdog.softwareTimeoutSeconds;
    const std::scoped_lock lock(m_lock);
    if (!m_started || std::exchange(m_interval, interval) == interval)
        return false;
    if (SendKeepAliveMessage(QString::number(interval)) || interval < 1)
        return true;
    const QString program = platform::ExecutablePath();
    const QStringList watch{program, QString::number(interval), QString::number(platform::ProcessId()), BlockName()};
    platform::StartDetached(QFileInfo(program).path() + "/zelkkeepalive", watch + m_arguments);
    return true;
}

void KeepAlive::Stop()
{
    m_pulse = {};
    if (std::exchange(m_started, false))
        SendKeepAliveMessage(StopMessage);
}

bool KeepAlive::SendKeepAliveMessage(const QString& message) const
{
    platform::SharedTextBlock block;
    return block.Open(BlockName()) && block.Write(message.toLatin1());
}
