#include "engine/acquisition/alarms/alarm_backup.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "engine/acquisition/alarms/online_alarms.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

constexpr double BackupPauseSeconds = 10;

constexpr char FileHeader[] = "#ZELK CHANNEL_ALARM_FILE#\n";
constexpr char ProjectNameKey[] = "#PROJECTNAME:\n";
constexpr char ProjectIdKey[] = "#PROJECTID:\n";
constexpr char AlarmsKey[] = "#ALARMS:\n";
constexpr char AlarmsEndKey[] = "#ALARMSEND:\n";
constexpr char ProjectEndKey[] = "#PROJECTEND:\n";

struct AlarmBackupInfo {
    int channelNumber = 0;
    int level = 0;
    bool active = false;
    AckState ackState = AckState::None;
    TimeValue raiseTime = 0;
    TimeValue lastTime = 0;
    float value = ValueNotSet;
    bool gapFilled = false;
};

struct BackupState {
    std::mutex writeLock; ///< keeps an older backup from being queued behind a newer one
    std::atomic<bool> due = false;
    std::atomic<double> nextWrite = 0;

    std::mutex loadedLock;
    std::map<QUuid, std::vector<AlarmBackupInfo>> loaded;
};

BackupState& TheBackupState()
{
    static BackupState state;
    return state;
}

QString ProjectBackupPath(const CProject& project)
{
    return ReplaceFileExtension(project.files.path, QStringLiteral("abak"));
}

void AppendProjectBlock(QByteArray& text, const CProject& project)
{
    std::unique_lock lock(ChannelAlarmLock());
    const std::vector<ChannelAlarmInfo> alarms = project.alarms.current;
    lock.unlock();
    if (alarms.empty())
        return;

    text += FormatStored("%s%s\n%s%s\n%s", ProjectNameKey, project.files.path.Get(), ProjectIdKey,
                         FormatGuid(project.settings.guid), AlarmsKey);
    for (const ChannelAlarmInfo& alarm : alarms) {
        if (alarm.active || alarm.state != AckState::Acknowledged) {
            text += FormatBytes("%d,%d,%lf,%lf,%d,%d,%f,%d\n", alarm.channelNumber, alarm.level, alarm.cameTime,
                                alarm.wentTime, alarm.active, alarm.state, alarm.extremeValue, alarm.gapFilled);
        }
    }
    text += AlarmsEndKey;
    text += ProjectEndKey;
}

std::vector<AlarmBackupInfo> ReadAlarmLines(TextCursor& cursor)
{
    std::vector<AlarmBackupInfo> alarms;
    while (!cursor.AtEnd() && !cursor.StartsWith(AlarmsEndKey)) {
        AlarmBackupInfo alarm;
        ScanNumbers(cursor.TakeLine(), alarm.channelNumber, alarm.level, alarm.raiseTime, alarm.lastTime, alarm.active,
                    alarm.ackState, alarm.value, alarm.gapFilled);
        alarms.push_back(alarm);
    }
    return alarms;
}

void ReadProjectBlocks(TextCursor cursor)
{
    BackupState& state = TheBackupState();
    std::optional<QUuid> guid;
    while (!cursor.AtEnd()) {
        const TextCursor line = cursor;
        cursor.SkipLine();
        if (line.StartsWith(ProjectNameKey)) {
            cursor.SkipLine();
        } else if (line.StartsWith(ProjectIdKey)) {
            guid = ParseGuid(cursor.TakeText());
        } else if (line.StartsWith(ProjectEndKey)) {
            guid.reset();
        } else if (guid && line.StartsWith(AlarmsKey)) {
            std::scoped_lock lock(state.loadedLock);
            state.loaded[*guid] = ReadAlarmLines(cursor);
        }
    }
}

void RestoreAlarm(CProject& project, Channel& channel, const AlarmBackupInfo& alarm)
{
    const int alarmId = TakeAlarmId();
    project.alarms.current.push_back({.alarmId = alarmId,
                                      .channelId = channel.settings.uniqueId,
                                      .channelNumber = channel.number,
                                      .level = alarm.level,
                                      .cameTime = alarm.raiseTime,
                                      .wentTime = alarm.lastTime,
                                      .state = alarm.ackState,
                                      .active = alarm.active,
                                      .extremeValue = alarm.value,
                                      .gapFilled = alarm.gapFilled});

    AlarmLevelState& state = channel.run.levels[alarm.level];
    ++state.raiseCount;
    // An alarm from filled gap data may be listed behind the one that still stands.
    if (state.active && !alarm.active)
        return;
    state.alarmId = alarmId;
    state.active = alarm.active;
    state.phase = alarm.active ? AlarmPhase::Raised : AlarmPhase::Idle;
    state.ackState = alarm.ackState;
    state.raiseTime = alarm.raiseTime;
    state.conditionStart = alarm.raiseTime;
    state.lastActiveTime = alarm.lastTime;
    state.extremeValue = alarm.value;
    project.alarms.levelsInAlarm |= 1 << alarm.level;
}

} // namespace

void SaveAlarmBackup(const CProject* project)
{
    std::scoped_lock lock(TheBackupState().writeLock);
    QByteArray text = FileHeader;
    if (project) {
        AppendProjectBlock(text, *project);
    } else {
        const std::shared_ptr<const RunningProjectList> running = TheEngine().RunningProjects();
        for (const std::shared_ptr<CProject>& each : *running)
            AppendProjectBlock(text, *each);
    }
    text += MakeCrcTrailer(text);
    TheSaveManager().SaveData({.kind = SaveKind::AlarmBackup,
                               .path = project ? ProjectBackupPath(*project)
                                               : JoinPath(GetProgramFolders().work, QStringLiteral("#ALARMBACKUP.INF")),
                               .data = text,
                               .flags = {SaveFlag::Rewrite, SaveFlag::Replaceable}});
}

void LoadAlarmBackup(const CProject& project)
{
    const QString path = ProjectBackupPath(project);
    const std::optional<QByteArray> text = ReadWholeFile(path);
    if (!text || !(VerifyBufferCrc(*text, CrcCheck::Full) || IsMasterControlOn()))
        return;
    const qsizetype header = text->indexOf(FileHeader);
    if (header < 0)
        return;
    ReadProjectBlocks(TextCursor(QByteArrayView(*text).sliced(header)));
    RemoveFile(path);
}

void RestoreProjectAlarms(CProject& project)
{
    BackupState& state = TheBackupState();
    std::unique_lock loadedLock(state.loadedLock);
    const auto loaded = state.loaded.extract(project.settings.guid);
    loadedLock.unlock();
    if (!loaded)
        return;

    std::unique_lock lock(ChannelAlarmLock());
    for (const AlarmBackupInfo& alarm : loaded.mapped()) {
        Channel* channel = project.channels.Find(alarm.channelNumber);
        if (channel && alarm.level >= 0 && alarm.level < AlarmLevelCount)
            RestoreAlarm(project, *channel, alarm);
    }
    lock.unlock();
    MarkAlarmListChanged();
}

void MarkAlarmBackupDue()
{
    TheBackupState().due = true;
}

void SaveAlarmBackupWhenDue()
{
    BackupState& state = TheBackupState();
    if (!state.due || !Settings()->alarms.backupConditions)
        return;
    const double now = GetPerformanceSeconds();
    if (now <= state.nextWrite)
        return;
    state.nextWrite = now + BackupPauseSeconds;
    state.due = false;
    SaveAlarmBackup();
}
