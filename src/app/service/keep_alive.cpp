#include "app/service/keep_alive.h"

#include "common/format.h"
#include "common/system/pass_thread.h"
#include "common/system/program_state.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/settings/program/settings.h"
#include "platform/process.h"
#include "platform/shared_text_block.h"

#include <QFileInfo>

namespace {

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
    // Timers are not served while the windows are only painted.
    m_pulse = std::jthread([this](const std::stop_token& stop) {
        while (PauseUnlessStopped(stop, std::chrono::seconds(1)))
            QMetaObject::invokeMethod(
                &m_guiThread, [this] { ShowSignOfLife(); }, Qt::QueuedConnection);
    });
}

void KeepAlive::ShowSignOfLife()
{
    if (!m_started || m_interval < 1)
        return;
    const bool isMeasuring = TheEngine().GetProjectCount() > 0;
    const TimeValue clock = TheEngine().PublishedClock();
    // A measurement thread that hangs records nothing, however alive the windows are.
    if (isMeasuring && std::exchange(m_measurementClock, clock) == clock)
        return;
    if (isMeasuring)
        SendKeepAliveMessage(Format("%d %d", m_interval, ++m_signs));
    else if (std::exchange(m_signs, 0) != 0)
        SendKeepAliveMessage(QString::number(m_interval));
}

bool KeepAlive::FollowSettings()
{
    const int interval = Settings()->watchdog.softwareTimeoutSeconds;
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
    if (std::exchange(m_started, false))
        SendKeepAliveMessage(StopMessage);
}

bool KeepAlive::SendKeepAliveMessage(const QString& message) const
{
    platform::SharedTextBlock block;
    return block.Open(BlockName()) && block.Write(message.toLatin1());
}
