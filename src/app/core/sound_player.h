#pragma once

#include <QProcess>
#include <QTimer>

/// Plays a sound file in the background through the first of the desktop's players that works. When none does, it
/// beeps instead and says so in the program log. GUI thread.
class SoundPlayer {
public:
    explicit SoundPlayer(QStringList programs = {"pw-play", "paplay", "aplay"});
    ~SoundPlayer() { Stop(); }

    void Play(const QString& file, bool loop);
    void Stop();

private:
    void StartPlayer();
    void OnFinished(bool played);
    void BeepInstead();

    const QStringList m_programs;
    QTimer m_retry;
    QProcess m_player;
    QString m_file;
    int m_current = 0; ///< in `m_programs`
    bool m_wanted = false;
    bool m_loop = false;
    bool m_failureLogged = false;
};
