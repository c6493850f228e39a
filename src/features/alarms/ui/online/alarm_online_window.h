#pragma once

/// What tells the user of new alarms, by sound and by raising the window. GUI thread only.
class AlarmAnnouncer {
public:
    virtual ~AlarmAnnouncer() = default;

    virtual void CheckNewAlarms() {}
    /// Until the next new alarm.
    virtual void SwitchSoundOff() {}
};

/// The parameters of a request for `WindowKind::AlarmOnline`.
struct AlarmWindowRequest {
    bool forceReconnect = true; ///< of the servers; not for a window that a new alarm opens
};

/// Enters `WindowKind::AlarmOnline` and the window's commands into the registries.
void RegisterOnlineAlarmWindow();
