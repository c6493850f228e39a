#pragma once

#include <QProcess>

/// Plays a sound file in the background through the desktop's player. Without a player it stays silent. GUI thread.
class SoundPlayer {
public:
    SoundPlayer();
    ~SoundPlayer() { Stop(); }

    void Play(const QString& file, bool loop);
    void Stop();

private:
    QProcess m_player;
    bool m_loop = false;
};
