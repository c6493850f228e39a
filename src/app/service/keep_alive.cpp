#include "app/service/keep_alive.h"

#include "app/service/service_status.h"
#include "common/system/program_state.h"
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
