#include "app/core/sound_player.h"

#include "common/files/folders.h"
#include "platform/path_mapper.h"

#include <QStandardPaths>

SoundPlayer::SoundPlayer()
{
    m_player.setStandardOutputFile(QProcess::nullDevice());
    m_player.setStandardErrorFile(QProcess::nullDevice());
    QObject::connect(&m_player, &QProcess::finished, &m_player, [this](int status, QProcess::ExitStatus how) {
        if (m_loop && status == 0 && how == QProcess::NormalExit)
            m_player.start();
    });
}

void SoundPlayer::Play(const QString& file, bool loop)
{
    Stop();
    for (const char* name : {"pw-play", "paplay", "aplay"}) {
        const QString program = QStandardPaths::findExecutable(name);
        if (!program.isEmpty() && !file.isEmpty()) {
            m_loop = loop;
            m_player.start(program, {platform::MapPath(MakeAbsolutePath(file))});
            return;
        }
    }
}

void SoundPlayer::Stop()
{
    m_loop = false;
    if (m_player.state() != QProcess::NotRunning) {
        m_player.kill();
        m_player.waitForFinished();
    }
}
