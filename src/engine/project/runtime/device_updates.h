#pragma once

// Alarm levels that a project keeps in its devices (`ALARM_FLAG_SET_DEVICE`). The changes wait in
// `alarms.deviceUpdates` until they are sent. GUI thread.

#include "engine/devices/commands/device_update_info.h"

#include <vector>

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

/// The valid device levels, as the devices have them while nothing is waiting.
std::vector<DeviceUpdateInfo> ListDeviceLevels(const CProject& project);

/// Lists all valid device levels, or those that are new or changed against what the devices have.
void MakeDeviceUpdateInfo(CProject& project, const std::vector<DeviceUpdateInfo>& inDevices = {});

/// Sends the waiting levels device by device and empties the list. Without `progress` it shows a window of its own.
void UpdateDevices(CProject& project, MessageWindow* progress = nullptr, const ActingUser& user = {});

enum class LimitUpdate {
    SendNow,
    QueueOnly,
};

/// For one level whose limit or delay was just changed. Does nothing unless it is a device level.
void QueueLimitUpdate(CProject& project, Channel& channel, int level, LimitUpdate mode = LimitUpdate::SendNow,
                      const ActingUser& user = {});

/// Sends the device levels whose evaluated limit or delay has moved since they were last sent.
void SendVariableLimitsToDevices(CProject& project);
