#pragma once

#include "app/core/main_window.h"
#include "common/time/time_value.h"

/// Tells the user of new alarms, by sound and by the online alarm window. GUI thread only.
class AlarmWatch {
public:
    enum class Mode {
        Periodic,
        /// After a login or the start: an alarm that is not acknowledged counts as new.
        Remind,
    };

    void CheckNewAlarms(Mode mode);
    Flags<AlarmSummary> Summary() const { return m_summary; }

    bool IsSoundLooping() const { return m_sound == Sound::Looping; }
    /// Until the next new alarm.
    void SwitchSoundOff();

private:
    enum class Sound {
        Silent,
        Looping,
        SwitchedOff
    };

    void ShowAlarmWindow(TimeValue now);
    void UpdateSound(bool newAlarm, bool unacknowledged);

    Flags<AlarmSummary> m_summary;
    Sound m_sound = Sound::Silent;
    TimeValue m_lastCheck = 0;
    TimeValue m_lastRaise = 0;
};
