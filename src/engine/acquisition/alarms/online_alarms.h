#pragma once

// The program-wide list of the alarms that the online alarm window and remote clients show. Any thread.

#include "engine/project/model/channels/alarm_level.h"

#include <QUuid>

#include <memory>
#include <vector>

class CProject;

/// One current alarm of a running project. The texts are cut to the widths that they have on the wire.
struct AlarmMessageInfo {
    std::weak_ptr<CProject> project;
    int channelNumber = 0;
    int level = 0;
    int actionIndex = 0; ///< of the level's first message action
    ValueStatus valueStatus = ValueStatus::Valid;
    bool active = false;
    AckState ackState = AckState::None;
    int raiseCount = 0;
    int alarmId = 0;
    float currentValue = 0;
    float peakValue = ValueNotSet;
    float limit = ValueNotSet;
    int decimals = 0;
    AlarmType type = ALARM_TYPE_H;
    int formatFlags = 0; ///< see `GetFormatFlags`
    QString projectName;
    QString channelName;
    QString tag;
    QString comment;
    Flags<AlarmLevelFlag> levelFlags;
    QString alarmName;
    QUuid projectGuid;
    TimeValue raiseTime = 0;
    TimeValue lastTime = 0;
    QString message;
    QString batchUnit;
    QString batchName;
    QString infoLink;
    std::uint32_t alarmGroups = 0;
};

/// Brings the list up to date with the running projects and returns its length. Call it after scans, and after a
/// project has left the running ones. It takes each project's `history.lock`, so do not hold `ChannelAlarmLock`.
int UpdateAlarmMessageList();

/// A copy, project by project.
std::vector<AlarmMessageInfo> GetAlarmMessageList();

/// Each reader remembers the counts that it has seen, and reads the list again when they have moved on.
struct AlarmListVersion {
    std::uint64_t changes = 0;  ///< of anything in the list, the current values included
    std::uint64_t rebuilds = 0; ///< an alarm has come or was reset: the rows are to be built anew

    bool operator==(const AlarmListVersion&) const = default;
};

AlarmListVersion GetAlarmListVersion();
void MarkAlarmListChanged();
void RequestAlarmListRebuild();
/// For alarms that come into the list with its next update.
void RequestAlarmListRebuildWithUpdate();

/// Serves `MeasurementControl::AlarmStateChanged`.
void NoteAlarmStateChange(bool backupDue);
