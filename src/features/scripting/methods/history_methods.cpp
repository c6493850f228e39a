#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/strings/string_helpers.h"
#include "common/time/time_text.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/events/event_log.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/event_state.h"
#include "engine/project/recording/reading/data_file_state.h"

#include <QScopeGuard>

namespace script {

namespace {

QString TimeText(TimeValue time)
{
    return time == 0 ? "00.00.0000 00:00:00" : ExpandTimePlaceholders(time, ScriptTimeFormat);
}

QString AlarmLine(const AlarmHistoryListInfo& alarm, TimeValue from, TimeValue to)
{
    const TimeValue start = alarm.startTime != 0 ? alarm.startTime : from;
    const TimeValue end = alarm.endTime != 0 ? alarm.endTime : to;
    return Format("%s-%s%s;%g;%d;%s;%s;%s;%s;%s;%s;%s", TimeText(start), TimeText(end), end == 0 ? ";" : "",
                  start == 0 || end == 0 ? 0 : end - start, alarm.channel, alarm.alarmName, alarm.tag, alarm.message,
                  alarm.ackTime == 0 ? QString() : FormatDateTime(alarm.ackTime), alarm.ackUser, alarm.ackUserId,
                  alarm.comment);
}

vbs::Value GetAlarmHistory(CProject& project, OleDate from, OleDate to, const QString&, int)
{
    AlarmHistory alarms;
    ReadAlarmFile(GetAlarmFileName(project), alarms, from.Clock(), to.Clock(), true);
    QStringList lines;
    for (const AlarmHistoryListInfo& alarm : alarms)
        lines += AlarmLine(alarm, from.Clock(), to.Clock());
    return ScriptArray(lines);
}

vbs::Value GetEventField(CProject& project, OleDate from, OleDate to, int)
{
    std::vector<EventLogInfo> entries;
    ReadEventLog(project, true, from.Clock(), to.Clock(), &entries);
    QStringList lines;
    for (const EventLogInfo& entry : entries)
        lines += Format("%s\t%s\t%s\t%s", ExpandTimePlaceholders(entry.time, "$D$M$Y $H$I$S"), entry.text,
                        entry.userName, entry.userId);
    return ScriptArray(lines);
}

vbs::Value GetATHistory(int action, const QString& filter, const QString&, int)
{
    QStringList lines;
    for (const AuditRecord& record : TheAuditTrail().RecentRecords()) {
        const QStringList texts{record.texts.user, record.texts.userId, TimeText(record.time),
                                record.project,    record.texts.text,   record.texts.comment};
        if ((action < 0 || action == static_cast<int>(record.action)) && MatchFilterExpression(filter, texts))
            lines.prepend(Format("%d\t%s", record.action, texts.join('\t')));
    }
    return ScriptArray(lines);
}

vbs::Value GetRAField(const QString& name, int flags)
{
    BatchFiles& batches = Connected<BatchFiles>();
    const std::shared_ptr<CProject> project = flags & 1 ? batches.OpenBatchFile(batches.OpenDatabaseFile(), name)
                                                        : FindLoadedProject(name, ProjectMatch::PartOfName);
    if (!project)
        return {};
    std::shared_ptr<CProject> openedHere = flags & 1 ? project : nullptr;
    const auto closing = qScopeGuard([&] { RemoveProjectDocument(openedHere); });
    const TimeRange range = RecordedRange(*project, true);
    QStringList texts;
    for (const AnalysisPeriod& period : Connected<ResourceAnalyses>().ComputeRAPeriods(*project, range.last))
        texts += Format("%s\n%d\n%s\n%s\n%s\n", period.name, period.number, TimeText(period.start),
                        TimeText(range.first), TimeText(range.last));
    return ScriptArray(texts);
}

constexpr ScriptMethod Table[] = {
    SCRIPT_METHOD(GetAlarmHistory),
    SCRIPT_METHOD(GetEventField),
    SCRIPT_METHOD(GetATHistory),
    SCRIPT_METHOD(GetRAField),
};

} // namespace

ScriptMethods HistoryMethods()
{
    return Table;
}

} // namespace script
