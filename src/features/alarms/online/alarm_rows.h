#pragma once

// The rows of the online alarm window: which there are, their order and their texts. GUI thread only.

#include "engine/hooks/remote_messages.h"
#include "features/alarms/online/server_alarms.h"

#include <tuple>

/// The last-settings file stores the numbers of these two.
enum class AlarmDisplayMode {
    ALARM_DISPLAY_ACTIVE,    ///< the latest alarm of each channel level
    ALARM_DISPLAY_CHANNELS,  ///< also the monitored levels without an alarm
    ALARM_DISPLAY_INDIVIDUAL ///< every occurrence
};
using enum AlarmDisplayMode;

enum class AlarmSortMode {
    ProjectAscending = 1,
    ProjectDescending,
    SettledFirst,
    UrgentFirst,
    OldestFirst,
    NewestFirst
};

/// In the order in which `AlarmSortMode::UrgentFirst` lists them.
enum class AlarmStateRank {
    None,
    Active,
    ActiveAcknowledged,
    Inactive,
    InactiveAcknowledged
};

/// One row, with its own copy of the record.
struct AlarmListInfo : AlarmMessageInfo {
    /// An alarm number alone is unique only within its project.
    using Identity = std::tuple<int, QUuid, int, int, int>;

    int connection = NoConnection;
    QString serverName;

    bool IsRemote() const { return connection != NoConnection; }
    Identity Id() const { return {connection, projectGuid, channelNumber, level, alarmId}; }
    AlarmStateRank State() const;
};

/// What the logged-in user may see of the running projects and of these servers, in the order of the sort mode.
std::vector<AlarmListInfo> BuildAlarmRows(const std::vector<ServerAlarmList>& servers, AlarmDisplayMode display,
                                          AlarmSortMode sort);

QString AlarmStateText(AlarmStateRank state);
QString AlarmTimeText(const AlarmListInfo& row, AlarmDisplayMode display);
/// The current value, the peak and the limit.
QString AlarmLimitText(const AlarmListInfo& row);
