#include "features/alarms/online/alarm_row_actions.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/acquisition/alarms/alarm_backup.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/alarms/monthly_lines.h"
#include "engine/project/events/event_log.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/runtime/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/alarms/online/texts.h"

#include <algorithm>
#include <set>

namespace {

using RowPointers = std::vector<const AlarmListInfo*>;

QStringList DefaultCommentsOf(const AlarmListInfo& row)
{
    if (row.IsRemote())
        return Connected<ServerAlarms>().ZClientGetAckComments(row.connection, row.projectGuid);
    const std::shared_ptr<CProject> project = OpenProjectOf(row);
    return project ? project->settings.alarms.defaultAlarmComments : QStringList();
}

/// Its project and, for one of a server, where that is.
QString SourceOf(const AlarmListInfo& row)
{
    return row.IsRemote() ? Format("%s / %s", row.projectName, row.serverName) : row.projectName;
}

std::optional<QString> AskComment(const QStringList& choices, const QString& hint)
{
    for (;;) {
        const std::optional<QString> comment = InputAcknowledgeComment(choices, hint);
        if (!comment || !comment->isEmpty() ||
            ShowRequestDialog(text::ZelkMessage, text::AcknowledgeCommentEmpty, text::AcknowledgeWithoutComment,
                              text::AcknowledgeBack) == REQ_YES)
            return comment;
    }
}

/// The unacknowledged occurrences that each row stands for.
std::vector<std::vector<ChannelAlarmInfo>> FindOccurrences(CProject& project, const RowPointers& rows,
                                                           AlarmDisplayMode display, const AlarmsSoFar& soFar)
{
    std::map<int, std::size_t> rowsById;
    std::map<std::pair<int, int>, std::size_t> rowsByLevel;
    for (std::size_t index = 0; index < rows.size(); ++index) {
        rowsById[rows[index]->alarmId] = index;
        if (display != ALARM_DISPLAY_INDIVIDUAL)
            rowsByLevel[{rows[index]->channelNumber, rows[index]->level}] = index;
    }

    std::vector<std::vector<ChannelAlarmInfo>> occurrences(rows.size());
    std::scoped_lock lock(ChannelAlarmLock());
    for (const ChannelAlarmInfo& alarm : project.alarms.current) {
        if (alarm.state == AckState::Acknowledged || !soFar.Has(NoConnection, alarm.alarmId))
            continue;
        if (const auto own = rowsById.find(alarm.alarmId); own != rowsById.end())
            occurrences[own->second].push_back(alarm);
        else if (const auto same = rowsByLevel.find({alarm.channelNumber, alarm.level}); same != rowsByLevel.end())
            occurrences[same->second].push_back(alarm);
    }
    return occurrences;
}

void AuditAcknowledgement(const CProject& project, const AlarmListInfo& row, AlarmDisplayMode display,
                          const QString& comment)
{
    const QString time =
        display == ALARM_DISPLAY_INDIVIDUAL ? Format("(%s)", FormatDateTime(row.raiseTime)) : QString();
    const QString what =
        Format("%s: %d  %s: %d %s", text::Channel, row.channelNumber, text::Level, row.level + 1, time);
    TheAuditTrail().LogProjectAction(AuditAction::AlarmAcknowledged, &project, {what, comment});
}

/// Tells whether there was anything to acknowledge.
bool AcknowledgeInProject(CProject& project, const RowPointers& rows, AlarmDisplayMode display, const QString& comment,
                          const AlarmsSoFar& soFar)
{
    const auto occurrences = FindOccurrences(project, rows, display, soFar);
    std::vector<int> alarmIds;
    RowPointers acknowledged;
    MonthlyLines commentLines(project);
    for (std::size_t index = 0; index < rows.size(); ++index) {
        const Channel* channel = GetChannel(project, rows[index]->channelNumber);
        if (!channel || occurrences[index].empty())
            continue;
        acknowledged.push_back(rows[index]);
        for (const ChannelAlarmInfo& alarm : occurrences[index]) {
            alarmIds.push_back(alarm.alarmId);
            if (comment.isEmpty() || !channel->settings.levels[alarm.level].flags.Has(ALARM_FLAG_LOG))
                continue;
            std::scoped_lock lock(ChannelAlarmLock());
            commentLines.Add(*channel, alarm.level,
                             {.kind = AlarmLineKind::Comment, .comment = comment, .alarmId = alarm.alarmId});
        }
    }
    if (alarmIds.empty())
        return false;

    AcknowledgeAlarms(project, alarmIds, {.comment = comment});
    commentLines.Save(); // behind the acknowledgement lines, where readers look for them
    for (const AlarmListInfo* row : acknowledged)
        AuditAcknowledgement(project, *row, display, comment);
    return true;
}

/// Their times say nothing here: the server's clock may be ahead, or in another time zone.
std::vector<ServerAlarmId> FindServerOccurrences(const RowPointers& rows, AlarmDisplayMode display,
                                                 const AlarmsSoFar& soFar)
{
    std::vector<ServerAlarmId> alarms;
    if (display == ALARM_DISPLAY_INDIVIDUAL) {
        for (const AlarmListInfo* row : rows)
            alarms.push_back({row->connection, row->projectGuid, row->channelNumber, row->level, row->alarmId});
        return alarms;
    }

    std::set<std::tuple<int, QUuid, int, int>> levels;
    for (const AlarmListInfo* row : rows)
        levels.emplace(row->connection, row->projectGuid, row->channelNumber, row->level);
    for (const ServerAlarmList& server : Connected<ServerAlarms>().Lists()) {
        for (const AlarmMessageInfo& alarm : server.records) {
            if (soFar.Has(server.connection, alarm.alarmId) &&
                levels.contains({server.connection, alarm.projectGuid, alarm.channelNumber, alarm.level}))
                alarms.push_back(
                    {server.connection, alarm.projectGuid, alarm.channelNumber, alarm.level, alarm.alarmId});
        }
    }
    return alarms;
}

} // namespace

std::shared_ptr<CProject> OpenProjectOf(const AlarmListInfo& row)
{
    std::shared_ptr<CProject> project = row.IsRemote() ? nullptr : row.project.lock();
    return project && !project->document.closing ? project : nullptr;
}

std::optional<QString> InputAcknowledgeComment(const QStringList& choices, const QString& hint)
{
    constexpr int MaxLength = 100;
    return ShowInputWindow(
        {.caption = text::EnterAcknowledgeComment, .maxLength = MaxLength, .choices = choices, .hint = hint});
}

std::optional<QString> AskToAcknowledge(const AlarmListInfo& row)
{
    // Plants of one kind have the same tags.
    QStringList lines = {SourceOf(row), row.tag, row.comment};
    lines.removeAll(QString());
    const QString alarm = lines.join(u'\n');
    if (Settings()->alarms.commentOnAcknowledge)
        return AskComment(DefaultCommentsOf(row), alarm);
    const QString question = Format("%s\n\n%s", text::AcknowledgeAlarmQuestion, alarm);
    return AskQuestion(question) == REQ_CONFIRMED ? std::optional(QString()) : std::nullopt;
}

std::optional<QString> AskToAcknowledgeAll(std::span<const AlarmListInfo> rows)
{
    if (!Settings()->alarms.commentOnAcknowledge)
        return QString();
    const auto isOfFirstProject = [rows](const AlarmListInfo& row) { return row.projectGuid == rows[0].projectGuid; };
    const bool oneProject = !rows.empty() && std::all_of(rows.begin(), rows.end(), isOfFirstProject);
    return AskComment(oneProject ? DefaultCommentsOf(AlarmListInfo(rows[0])) : QStringList(), {});
}

AlarmsSoFar AlarmsSoFar::Now()
{
    AlarmsSoFar alarms;
    alarms.m_lastIds[NoConnection] = TakeAlarmId();
    for (const ServerAlarmList& server : Connected<ServerAlarms>().Lists()) {
        int& last = alarms.m_lastIds[server.connection];
        for (const AlarmMessageInfo& alarm : server.records)
            last = std::max(last, alarm.alarmId);
    }
    return alarms;
}

bool AlarmsSoFar::Has(int connection, int alarmId) const
{
    const auto last = m_lastIds.find(connection);
    return last == m_lastIds.end() || alarmId <= last->second;
}

void AcknowledgeAlarmRows(std::span<const AlarmListInfo> rows, AlarmDisplayMode display, const QString& comment,
                          const AlarmsSoFar& soFar)
{
    std::map<std::shared_ptr<CProject>, RowPointers> localRows;
    RowPointers remoteRows;
    for (const AlarmListInfo& row : rows) {
        if (row.ackState != AckState::Unacknowledged)
            continue;
        if (row.IsRemote())
            remoteRows.push_back(&row);
        else if (const std::shared_ptr<CProject> project = OpenProjectOf(row))
            localRows[project].push_back(&row);
    }

    bool acknowledged = false;
    for (const auto& [project, projectRows] : localRows)
        acknowledged |= AcknowledgeInProject(*project, projectRows, display, comment, soFar);
    if (acknowledged) {
        UpdateAlarmMessageList();
        SaveAlarmBackup();
    }

    if (remoteRows.empty())
        return;
    const std::vector<ServerAlarmId> alarms = FindServerOccurrences(remoteRows, display, soFar);
    if (alarms.empty() || !Connected<ServerAlarms>().ZClientAckAlarm(alarms, comment))
        ServiceMessage(text::AcknowledgeServerUnavailable);
}

void InputUserEvent(const AlarmListInfo& row)
{
    if (Startup()->options.Has(ProgramOption::NoUserEventsInAlarmWindow))
        return;
    const QString caption = Format("%s (%s)", text::InputUserEvent, SourceOf(row));
    const QString event = ShowInputWindow({.caption = caption, .maxLength = MaxEventTextLength}).value_or("");
    if (event.isEmpty())
        return;

    bool saved = false;
    if (const std::shared_ptr<CProject> project = OpenProjectOf(row)) {
        saved = AddUserEvent(*project, event);
    } else if (row.IsRemote() && Connected<RemoteClient>().ZClientLogEvent(row.connection, row.projectGuid, event)) {
        TheAuditTrail().LogAction(AuditAction::UserEvent, Format("%s (%s)", row.projectName, row.serverName), {event});
        saved = true;
    }
    if (!saved)
        ServiceMessage(text::EventNotSaved);
}

void DropSettledAlarms(CProject& project)
{
    std::scoped_lock lock(ChannelAlarmLock());
    for (Channel& channel : project.channels) {
        for (AlarmLevelState& level : channel.run.levels) {
            if (!level.active && level.ackState == AckState::Acknowledged)
                level.ackState = AckState::None;
        }
    }
    std::erase_if(project.alarms.current,
                  [](const ChannelAlarmInfo& alarm) { return !alarm.active && alarm.state == AckState::Acknowledged; });
}

void RemoveSettledAlarms(std::span<const AlarmListInfo> rows)
{
    std::set<std::shared_ptr<CProject>> projects;
    bool involvesServers = false;
    for (const AlarmListInfo& row : rows) {
        involvesServers |= row.IsRemote();
        if (const std::shared_ptr<CProject> project = OpenProjectOf(row); project && projects.insert(project).second)
            DropSettledAlarms(*project);
    }
    if (!projects.empty()) {
        MarkAlarmBackupDue();
        UpdateAlarmMessageList();
    }
    if (involvesServers)
        Connected<ServerAlarms>().ZClientRemoveAckAlarms();
}
