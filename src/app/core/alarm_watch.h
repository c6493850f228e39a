#pragma once

#include "app/core/main_window.h"
#include "app/core/sound_player.h"

/// Tells the user of new alarms, by sound and by the online alarm window. GUI thread only.
class AlarmWatch {
public:
    enum class Mode {
        Periodic,
        /// After a login or the start: an alarm that is not acknowledged counts as new.
        Remind,
    };

    /// While the thread only paints, the sound comes at once and the window afterwards.
    void CheckNewAlarms(Mode mode);
    /// After a window layout, which may have closed the window that showed an unacknowledged alarm.
    void ShowWindowAgain();
    Flags<AlarmPresence> Summary() const { return m_summary; }

    /// Until the next new alarm.
    void SwitchSoundOff();

private:
    enum class Sound {
        Silent,
        Looping,
        SwitchedOff
    };

    void ShowAlarmWindow(double now);
    void UpdateSound(bool newAlarm, bool unacknowledged);

    Flags<AlarmPresence> m_summary;
    SoundPlayer m_player;
    std::uint64_t m_listChanges = 0;
    Sound m_sound = Sound::Silent;
    bool m_windowDue = false;
    double m_lastCheck = 0;
    double m_lastRaise = 0;
};
