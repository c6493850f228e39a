#pragma once

// The file in which a stopped project keeps its open alarms for the next start.

#include "engine/project/model/project.h"

#include <map>
#include <optional>
#include <span>
#include <vector>

struct AlarmBackupInfo {
    int channelNumber = 0;
    int level = 0;
    bool active = false;
    AckState ackState = AckState::None;
    TimeValue raiseTime = 0;
    TimeValue lastTime = 0;
    float value = ValueNotSet;
    bool gapFilled = false;
    int loggedNumber = 0; ///< see `LoggedChannelNumber`; stored only where it differs
};

/// By the projects' ids.
using AlarmBackup = std::map<QUuid, std::vector<AlarmBackupInfo>>;

QString GetAlarmBackupPath(const CProject& project);

QByteArray FormatAlarmBackupBlock(const CProject& project, std::span<const AlarmBackupInfo> alarms);
/// The whole file around the blocks of its projects.
QByteArray FormatAlarmBackup(const QByteArray& blocks);

/// Nothing when the file is missing or damaged.
std::optional<AlarmBackup> ReadAlarmBackup(const QString& path);

/// Before a stopped project takes the configuration over: lets the alarms in its file follow their channels.
void RenumberAlarmBackup(const CProject& project, const CProject& configuration);
