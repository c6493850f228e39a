#include "app/core/sound_player.h"

#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/prompts.h"
#include "platform/path_mapper.h"

namespace {

constexpr std::chrono::seconds BeepInterval{2};

} // namespace

SoundPlayer::SoundPlayer(QStringList programs) : m_programs(std::move(programs))
{
    m_player.setStandardOutputFile(QProcess::nullDevice());
    m_player.setStandardErrorFile(QProcess::nullDevice());
    QObject::connect(&m_player, &QProcess::finished, &m_player, [this](int status, QProcess::ExitStatus how) {
        OnFinished(status == 0 && how == QProcess::NormalExit);
    });
    QObject::connect(&m_player, &QProcess::errorOccurred, &m_player, [this](QProcess::ProcessError error) {
        if (error == QProcess::FailedToStart)
            OnFinished(false);
    });
    m_retry.setSingleShot(true);
    m_retry.callOnTimeout([this] { StartPlayer(); });
}

void SoundPlayer::Play(const QString& file, bool loop)
{
    Stop();
    m_file = file;
    m_loop = loop;
    m_wanted = true;
    m_current = 0;
    StartPlayer();
}

void SoundPlayer::Stop()
{
    m_wanted = false;
    m_retry.stop();
    if (m_player.state() != QProcess::NotRunning) {
        m_player.kill();
        m_player.waitForFinished();
    }
}

void SoundPlayer::StartPlayer()
{
    if (m_current < m_programs.size() && FileExists(m_file))
        m_player.start(m_programs[m_current], {platform::MapPath(MakeAbsolutePath(m_file))});
    else
        BeepInstead();
}

void SoundPlayer::OnFinished(bool played)
{
    if (!m_wanted)
        return;
    if (played)
        m_failureLogged = false;
    else
        ++m_current;
    // Not at once: the process has not done with its last run yet.
    if (m_loop || !played)
        m_retry.start(0);
}

void SoundPlayer::BeepInstead()
{
    BeepDefault();
    if (!std::exchange(m_failureLogged, true))
        WriteLogLine(Format("Cannot play the alarm sound \"%s\" with any of %s", m_file, m_programs.join(", ")));
    m_current = 0;
    if (m_loop)
        m_retry.start(BeepInterval);
}
