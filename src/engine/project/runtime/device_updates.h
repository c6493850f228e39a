#pragma once

// Alarm levels that a project keeps in its devices (`ALARM_FLAG_SET_DEVICE`). The changes wait in
// `alarms.deviceUpdates` until they are sent. GUI thread.

#include <QString>

class CProject;
class MessageWindow;
struct Channel;

/// Who a change is recorded for in the audit trail; empty for the logged-in user.
struct ActingUser {
    QString name = {};
    QString id = {};
};

/// Derives `ProjectState::SetsDeviceAlarms`. Needed after the project was read and after its levels were changed.
void UpdateSetDeviceFlag(CProject& project);

/// Lists all valid device levels, or those that are new or changed against the configuration before a change.
void MakeDeviceUpdateInfo(CProject& project, const CProject* previous = nullptr);

/// Sends the waiting levels device by device and empties the list. Without `progress` it shows a window of its own.
void UpdateDevices(CProject& project, MessageWindow* progress = nullptr, const ActingUser& user = {});

enum class LimitUpdate {
    SendNow,
    QueueOnly,
};

/// For one level whose limit or delay was just changed. Does nothing unless it is a device level.
void QueueLimitUpdate(CProject& project, const Channel& channel, int level, LimitUpdate mode = LimitUpdate::SendNow,
                      const ActingUser& user = {});

/// Sends the device levels whose evaluated limit or delay has moved since they were last sent.
void SendVariableLimitsToDevices(CProject& project);
