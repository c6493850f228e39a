#include "features/remote/server/alarm_work.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/strings/identifiers.h"
#include "common/system/gui_call.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/acquisition/alarms/alarm_backup.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/alarms/monthly_lines.h"
#include "engine/project/alarms/sql_alarms.h"
#include "engine/project/change/alarm_level_changes.h"
#include "engine/project/change/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/relocation.h"
#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/runtime/device_updates.h"
#include "engine/project/runtime/runtime_support.h"
#include "features/alarms/history/history_changes.h"
#include "features/alarms/online/alarm_row_actions.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/wire/peer_path.h"
#include "features/remote/wire/remote_records.h"

#include <QScopedValueRollback>

#include <map>

namespace {

using Code = ZServCommandInfo::Code;

constexpr std::size_t MostWaitingAcknowledgements = 100;
constexpr std::size_t MostWaitingCommands = 20'000;
constexpr qsizetype LongestSettingRequest = 2000;
constexpr double CommandPauseSeconds = 2;
constexpr double LongestTurnSeconds = 0.02;
constexpr int AckTraceCategory = 2020;

// Acknowledging

/// After a restart of this server, the id that a client still has may be that of another alarm.
std::optional<ChannelAlarmInfo> CopyNamedAlarm(const CProject& project, const RemoteAcknowledgement::Alarm& named)
{
    const std::scoped_lock lock(ChannelAlarmLock());
    const ChannelAlarmInfo* alarm = FindCurrentAlarm(project, named.alarmId);
    const bool isNamed = alarm && alarm->channelNumber == named.channelNumber && alarm->level == named.level;
    return isNamed ? std::optional(*alarm) : std::nullopt;
}

void AddCommentLine(MonthlyLines& lines, const Channel& channel, int level, int alarmId, const QString& comment)
{
    if (comment.isEmpty() || !channel.settings.levels[level].flags.Has(ALARM_FLAG_LOG))
        return;
    const std::scoped_lock lock(ChannelAlarmLock());
    lines.Add(channel, level, {.kind = AlarmLineKind::Comment, .comment = comment, .alarmId = alarmId});
}

void AckAlarm(const RemoteAcknowledgement& by, const RemoteAcknowledgement::Alarm& named)
{
    const std::shared_ptr<CProject> project = ZServFindProject(named.projectGuid);
    const Channel* channel = project ? project->channels.Find(named.channelNumber) : nullptr;
    if (!channel)
        return;
    const std::optional<ChannelAlarmInfo> alarm = CopyNamedAlarm(*project, named);
    // Clients name all alarms of a level, also those that somebody has acknowledged before.
    if (alarm && alarm->state == AckState::Acknowledged)
        return;
    if (alarm) {
        MonthlyLines commentLine(*project);
        AddCommentLine(commentLine, *channel, named.level, named.alarmId, by.comment);
        UpdateAlarmState(*project, named.alarmId,
                         {.userName = by.userName, .userId = by.userId, .comment = by.comment});
        commentLine.Save();
    }
    const QString what = Format("%s: %d  %s: %d %s", text::Channel, named.channelNumber, text::Level, named.level + 1,
                                alarm ? Format("(%s)", FormatDateTime(alarm->cameTime)) : QString());
    const WorkForOthers client; // which may have named nobody
    TheAuditTrail().LogProjectAction(AuditAction::AlarmAcknowledged, project.get(),
                                     {what, by.comment, by.userName, by.userId, by.computer});
}

void ZServProcessAckQueue(const RemoteAcknowledgement& acknowledgement)
{
    std::map<QUuid, bool> allowed;
    for (const RemoteAcknowledgement::Alarm& alarm : acknowledgement.alarms) {
        const auto [project, isNew] = allowed.try_emplace(alarm.projectGuid);
        if (isNew)
            project->second = MayUserOfClient({Right::AcknowledgeAlarm}, ZServFindProject(alarm.projectGuid).get(),
                                              acknowledgement.userName, acknowledgement.directoryUser);
        if (project->second)
            Guarded("ZServ::AckAlarm", [&] { AckAlarm(acknowledgement, alarm); });
    }
    UpdateAlarmMessageList();
    Connected<RemoteServer>().ZServSendMessage(ZCLIENT_MSG_ALARM_CHANGE);
}

// Changing a level

void AuditChange(const CProject& project, const ZServCommandInfo& command, const QString& line)
{
    const WorkForOthers client; // which may have named nobody
    TheAuditTrail().LogProjectAction(AuditAction::ProjectChanged, &project,
                                     {.text = line, .user = command.userName, .userId = command.userId});
}

/// Tells whether anything changed.
bool ZServApplyAlarmSetting(CProject& project, Channel& channel, const ZServCommandInfo& command)
{
    QStringList lines;
    const auto change = [&](auto& value, const auto& wish, const Text& line, const auto& show) {
        if (wish != value)
            lines += Format(line, channel.number, command.level + 1, show(wish), show(std::exchange(value, wish)));
    };
    const QString limit = command.value.section(u';', 0, 0).trimmed().toUpper();
    {
        const ConfigurationLock lock(project);
        AlarmLevelSettings& level = channel.settings.levels[command.level];
        const AlarmLevelSettings before = level;
        if (command.on >= 0)
            change(level.enabled, command.on != 0, text::LevelSwitchChanged, OnOffText);
        if (command.type >= 0)
            change(level.type, static_cast<AlarmType>(command.type), text::LevelTypeChanged, AlarmTypeShortName);
        if (!limit.isEmpty() && ValidateAlarmValueText(project, limit))
            change(level.valueText, limit, text::LevelValueChanged, [](const QString& text) { return text; });
        ResolveAlarmReferences(channel, project);
        ChangeLevelInWorkingCopy(project, channel, command.level, before);
    }
    for (const QString& line : lines)
        AuditChange(project, command, line);
    if (lines.isEmpty())
        return false;
    const bool later = LeadingInt(command.value.section(u';', 1, 1)) != 0;
    QueueLimitUpdate(project, channel, command.level, later ? LimitUpdate::QueueOnly : LimitUpdate::SendNow,
                     {command.userName, command.userId});
    return true;
}

bool MayChangeLevel(const CProject& project, const ZServCommandInfo& command)
{
    const auto holds = [&](Right right) {
        return MayUserOfClient({right}, &project, command.userName, command.directoryUser);
    };
    switch (command.code) {
    case Code::Delay:
    case Code::ExtendedDelay:
        return holds(Right::SetAlarmDelay);
    case Code::LevelFlags:
        return holds(Right::SetAlarmOnOff);
    case Code::Hysteresis:
        return holds(Right::SetAlarmValue);
    default:
        return (command.on < 0 || holds(Right::SetAlarmOnOff)) && (command.type < 0 || holds(Right::SetAlarmType)) &&
               (command.value.isEmpty() || holds(Right::SetAlarmValue));
    }
}

bool ChangeDelay(const AlarmLevelRef& target, const Channel& channel, const ZServCommandInfo& command)
{
    const QString before = channel.settings.levels[command.level].delayText;
    if (!ValidateAlarmValueText(target.project, command.value.toUpper()) ||
        !ApiSetChannelAlarmDelay(target, command.value))
        return false;
    if (command.value != before)
        AuditChange(target.project, command,
                    Format(text::LevelDelayChanged, channel.number, command.level + 1, command.value, before));
    return true;
}

bool ChangeLevel(CProject& project, const ZServCommandInfo& command)
{
    if (!MayChangeLevel(project, command))
        return false;
    Channel* channel = project.channels.Find(command.channelNumber);
    const AlarmLevelRef target{project, command.channelNumber, command.level};
    switch (command.code) {
    case Code::Delay:
        return channel && ChangeDelay(target, *channel, command);
    case Code::LevelFlags:
        return ApiSetChannelAlarmFlags(target, LeadingInt(command.value));
    case Code::Hysteresis:
        return ApiSetChannelAlarmHysteresis(target, static_cast<float>(LeadingDouble(command.value)));
    case Code::ExtendedDelay:
        return ApiSetChannelAlarmExtendedDelay(target, command.value);
    default:
        return channel && ZServApplyAlarmSetting(project, *channel, command);
    }
}

/// The channels may have been renumbered since the client loaded the project.
void UseCurrentNumbers(ZServCommandInfo& command, const CProject& project)
{
    const auto renumber = command.loadedChannels ? FollowChannels(*command.loadedChannels, project) : std::nullopt;
    if (!renumber)
        return;
    command.channelNumber = (*renumber)(command.channelNumber);
    if (command.code == Code::ExtendedDelay) {
        QStringList fields = command.value.split(u',');
        if (fields.size() < 2)
            return;
        fields[1] = QString::number((*renumber)(std::max(fields[1].toInt(), 1)));
        if (fields[1] == '0') // the channel is gone
            fields[0] = '0';
        command.value = fields.join(u',');
    } else if (command.code == Code::Limit || command.code == Code::Delay) {
        AlarmLevelSettings level;
        level.valueText = command.value.section(u';', 0, 0).trimmed();
        RenumberLevelReferences(level, *renumber);
        command.value = level.valueText + command.value.mid(command.value.section(u';', 0, 0).size());
    }
}

/// Tells whether the next command is to wait.
bool RunCommand(ZServCommandInfo command)
{
    const std::shared_ptr<CProject> project = ZServFindProject(command.projectGuid);
    if (project && command.code == Code::SaveProject) {
        const bool stays = command.value.isEmpty() || IsSamePath(command.value, project->files.path);
        if (stays || (!project->IsMeasuring() && MayMoveTo(*project, command.value)))
            ChangeProjectPath(*project, stays ? QString() : command.value, Flags<PathChange>::FromRaw(command.options));
        return false;
    }
    if (!project)
        return false;
    UseCurrentNumbers(command, *project);
    const bool changed = ChangeLevel(*project, command);
    // Also when it was refused: the client's view shows the change already.
    NoteChangedAlarmLevel(*project, command.channelNumber, command.level);
    if (!changed)
        return false;
    project->run.jobs.Set(ProjectJob::AlarmBandsChanged);
    if (!(command.options & ZServCommandInfo::NoSave))
        SaveConfiguration(*project, true);
    return !(command.options & ZServCommandInfo::NoPause);
}

// The requests

void OnAckAlarm(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const int count = reader.CheckedCount(reader.Int());
    RemoteAcknowledgement acknowledgement{reader.Line(), reader.Line(), reader.Line(), reader.Line()};
    while (std::ssize(acknowledgement.alarms) < count) {
        RemoteAcknowledgement::Alarm alarm{ParseGuid(reader.Line())};
        reader.Numbers(alarm.channelNumber, alarm.level, alarm.alarmId);
        CheckedIndex(alarm.level, AlarmLevelCount);
        acknowledgement.alarms.push_back(alarm);
    }
    acknowledgement.directoryUser = request.client->directoryUser;
    RequireOfPeer(request.server.alarmWork.AddAcknowledgement(std::move(acknowledgement)));
}

void OnSetAlarmSetting(ZServRequest& request)
{
    constexpr int OptionsShift = 16;
    RequireOfPeer(request.payload.size() < LongestSettingRequest);
    PayloadReader reader = request.Reader();
    ZServCommandInfo command{.projectGuid = request.header.guid};
    std::uint32_t levelWord = 0;
    reader.Numbers(command.channelNumber, levelWord, command.on, command.type);
    if (const auto loaded = request.client->loadedChannels.find(command.projectGuid);
        loaded != request.client->loadedChannels.end())
        command.loadedChannels = loaded->second;
    command.level = CheckedIndex(static_cast<std::uint16_t>(levelWord), AlarmLevelCount);
    command.options = static_cast<int>(levelWord >> OptionsShift);
    RequireOfPeer(command.type < AlarmTypeCount);
    command.value = reader.Line();
    const auto tag = static_cast<Code>(command.value.isEmpty() ? 0 : command.value.front().unicode());
    if (tag >= Code::Delay && tag <= Code::ExtendedDelay) {
        command.code = tag;
        command.value.remove(0, 1);
    }
    command.userName = reader.Line();
    command.userId = reader.Line();
    command.directoryUser = request.client->directoryUser;
    RequireOfPeer(request.server.alarmWork.AddCommand(command));
}

void OnConfigChanged(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const QString path = reader.Line();
    RequireOfPeer(
        request.server.alarmWork.AddCommand({.code = Code::SaveProject,
                                             .projectGuid = request.header.guid,
                                             .options = LeadingInt(reader.RawLine()),
                                             .value = path.isEmpty() ? path : RequiredPath(PeerProjectPath(path))}));
}

void OnRemoveInactiveAlarms(ZServRequest&)
{
    const auto running = TheEngine().RunningProjects();
    for (const std::shared_ptr<CProject>& project : *running)
        DropSettledAlarms(*project);
    MarkAlarmBackupDue();
    UpdateAlarmMessageList();
}

void OnAlarmComment(ZServRequest& request)
{
    TraceCategory(AckTraceCategory, request.Text(), "ZSERV ACK");
    PayloadReader reader = request.Reader();
    const int number = reader.Int('\t');
    const int level = CheckedIndex(reader.Int('\t'), AlarmLevelCount);
    const int alarmId = reader.Int('\t');
    reader.RawLine('\t');
    const std::shared_ptr<CProject> project = request.Project();
    if (const Channel* channel = project ? project->channels.Find(number) : nullptr) {
        MonthlyLines line(*project);
        AddCommentLine(line, *channel, level, alarmId, reader.Line());
        line.Save();
    }
}

void OnAckAlarmHistory(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const int number = reader.Int('\t');
    const int level = CheckedIndex(reader.Int('\t'), AlarmLevelCount);
    const SqlAlarmUpdate alarm{.startTime = reader.Double('\t'),
                               .endTime = reader.Double('\t'),
                               .limit = static_cast<float>(reader.Double('\t')),
                               .value = static_cast<float>(reader.Double('\t')),
                               .userName = reader.Line('\t'),
                               .userId = reader.Line('\t'),
                               .comment = reader.Line()};
    RequireOfPeer(IsPeerTime(alarm.startTime) && IsPeerTime(alarm.endTime));
    const std::shared_ptr<CProject> project = request.Project();
    request.RequireRight({Right::AcknowledgeAlarm}, project.get(), alarm.userName);
    if (project && AcknowledgeLoggedAlarm(*project, number, level, alarm))
        TheAuditTrail().LogProjectAction(AuditAction::AlarmAcknowledged, project.get(),
                                         {Format("%s: %d  %s: %d", text::Channel, number, text::Level, level + 1),
                                          alarm.comment, alarm.userName, alarm.userId});
}

void OnChangeAlarmComment(ZServRequest& request)
{
    if (const std::shared_ptr<CProject> project = request.Project())
        request.Post({.code = MF_CMD_ALARM_HISTORY_ENTRY, .text1 = request.Text(), .document = project});
}

void OnGetAlarmRanges(ZServRequest& request)
{
    const std::shared_ptr<CProject> project = request.RequiredProject();
    ByteWriter writer;
    const std::scoped_lock lock(ChannelAlarmLock());
    for (const AlarmRangeInfo& range : project->alarms.ranges) {
        writer.Put(range.start);
        writer.Put(range.end);
    }
    request.reply = writer.Bytes();
    request.valueA =
        (project->alarms.presentNow ? AlarmPresentNow : 0) | (project->alarms.presentBefore ? AlarmPresentBefore : 0);
}

void OnGetProjectTexts(ZServRequest& request)
{
    constexpr qsizetype LongestText = 999'998;
    const std::shared_ptr<CProject> project = request.Project();
    if (!project)
        return;
    QString text;
    for (const QString& comment : project->settings.alarms.defaultAlarmComments) {
        if (text.size() + comment.size() < LongestText)
            text += comment + u'\n';
    }
    request.ReplyCapped(WireText(text.isEmpty() ? "\n" : text));
}

} // namespace

bool AlarmWork::AddAcknowledgement(RemoteAcknowledgement acknowledgement)
{
    const std::scoped_lock lock(m_lock);
    if (m_acknowledgements.size() >= MostWaitingAcknowledgements)
        return false;
    m_acknowledgements.push_back(std::move(acknowledgement));
    return true;
}

bool AlarmWork::AddCommand(ZServCommandInfo command)
{
    const std::scoped_lock lock(m_lock);
    if (m_commands.size() >= MostWaitingCommands)
        return false;
    m_commands.push_back(std::move(command));
    return true;
}

template <class Entry>
std::optional<Entry> AlarmWork::TakeFirst(std::deque<Entry>& queue)
{
    const std::scoped_lock lock(m_lock);
    if (queue.empty())
        return std::nullopt;
    Entry first = std::move(queue.front());
    queue.pop_front();
    return first;
}

void AlarmWork::RunNext()
{
    if (const auto acknowledgement = TakeFirst(m_acknowledgements))
        ZServProcessAckQueue(*acknowledgement);
    if (m_running)
        return;
    const QScopedValueRollback running(m_running, true);
    // An operator may have changed a thousand channels in one go.
    const double end = GetPerformanceSeconds() + LongestTurnSeconds;
    while (GetPerformanceSeconds() >= m_pausedUntil && GetPerformanceSeconds() < end) {
        const auto command = TakeFirst(m_commands);
        if (!command)
            return;
        if (Guarded("ZServOnTimer", [&] { return RunCommand(*command); }))
            m_pausedUntil = GetPerformanceSeconds() + CommandPauseSeconds;
    }
}

void AddAlarmRequests(RequestTable& table)
{
    using enum RequestHandler::Rule;
    table.Add(ZSERV_CMD_GET_PROJECT_TEXTS, {OnGetProjectTexts, OnGuiThread});
    table.Add(ZSERV_MSG_REMOVE_INACTIVE_ALARMS, {OnRemoveInactiveAlarms, OnGuiThread});
    table.Add(ZSERV_MSG_ALARM_COMMENT, {OnAlarmComment, OnGuiThread});
    table.Add(ZSERV_MSG_GET_ALARM_RANGES, {OnGetAlarmRanges, OnGuiThread});
    table.Add(ZSERV_MSG_ACK_ALARM, {OnAckAlarm});
    table.Add(ZSERV_MSG_SET_ALARM_SETTING, {OnSetAlarmSetting});
    table.Add(ZSERV_MSG_CONFIG_CHANGED, {OnConfigChanged});
    table.Add(ZSERV_MSG_ACK_ALARM_HISTORY, {OnAckAlarmHistory, OnGuiThread});
    table.Add(ZSERV_MSG_CHANGE_ALARM_COMMENT, {OnChangeAlarmComment});
}
