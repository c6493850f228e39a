#include "engine/project/lifecycle/kept_backlog.h"

#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/log/log.h"
#include "common/strings/identifiers.h"
#include "common/system/gui_call.h"
#include "common/time/clock.h"
#include "engine/hooks/data_logging.h"
#include "engine/project/alarms/sql_alarms.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/file/sections/section_reader.h"
#include "engine/project/file/sections/section_writer.h"
#include "engine/project/logging/logging_means.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace {

struct KeptAlarm {
    SQLAlarmInfo record;
    int channelId = 0;
};

struct Backlog {
    TimeRange sql;
    TimeRange cloud;
    QStringList electronicRecords;
    std::map<QString, KeptAlarm> alarms; ///< by the key of their row

    bool IsEmpty() const { return sql.first <= 0 && cloud.first <= 0 && electronicRecords.isEmpty() && alarms.empty(); }
};

void Write(SectionWriter& out, const KeptAlarm& alarm)
{
    const SQLAlarmInfo& record = alarm.record;
    out.Fields(alarm.channelId, record.channelNumber, record.level, Fixed{record.startTime}, Fixed{record.endTime},
               Fixed{record.ackTime}, Shortest{record.value});
    for (const QString& text :
         {record.key, record.limitText, record.valueText, record.userName, record.userId, record.comment})
        out.TextLine(text);
}

KeptAlarm ReadAlarm(SectionReader& in)
{
    KeptAlarm alarm;
    SQLAlarmInfo& record = alarm.record;
    in.Fields(alarm.channelId, record.channelNumber, record.level, record.startTime, record.endTime, record.ackTime,
              record.value);
    for (QString* text :
         {&record.key, &record.limitText, &record.valueText, &record.userName, &record.userId, &record.comment})
        *text = in.TextLine();
    return alarm;
}

/// Of all projects, as their file has them.
class Backlogs {
public:
    Backlogs()
    {
        QByteArray content = ReadFileToBuffer(GetProgramPath(ProgramPath::KeptBacklogs));
        if (!VerifyBufferCrc(content, CrcCheck::Strict))
            return;
        StripCrcTrailerFromBuffer(content);
        for (SectionReader in(content); !in.AtEnd();) {
            Backlog& backlog = m_backlogs[ParseGuid(in.TextLine())];
            int recordCount = 0, alarmCount = 0;
            in.Fields(backlog.sql.first, backlog.sql.last, backlog.cloud.first, backlog.cloud.last, recordCount,
                      alarmCount);
            backlog.electronicRecords = in.TextLines(recordCount);
            in.Repeat(alarmCount, [&](int) {
                KeptAlarm alarm = ReadAlarm(in);
                backlog.alarms.insert_or_assign(alarm.record.key, std::move(alarm));
            });
        }
    }

    std::map<QUuid, Backlog>& Projects() { return m_backlogs; }

    void Store()
    {
        std::erase_if(m_backlogs, [](const auto& entry) { return entry.second.IsEmpty(); });
        SectionWriter out;
        for (const auto& [project, backlog] : m_backlogs) {
            out.TextLine(FormatGuid(project));
            out.Fields(Fixed{backlog.sql.first}, Fixed{backlog.sql.last}, Fixed{backlog.cloud.first},
                       Fixed{backlog.cloud.last}, backlog.electronicRecords.size(), backlog.alarms.size());
            for (const QString& name : backlog.electronicRecords)
                out.TextLine(name);
            for (const auto& [key, alarm] : backlog.alarms)
                Write(out, alarm);
        }
        const QString path = GetProgramPath(ProgramPath::KeptBacklogs);
        if (m_backlogs.empty())
            RemoveFile(path);
        else if (!WriteFileWithCrc(path, out.TakeBytes(), true))
            WriteLogLine("Cannot write " + path);
    }

private:
    std::map<QUuid, Backlog> m_backlogs;
};

std::mutex backlogsLock;

TimeRange Union(TimeRange range, const RecalculationRange& filled)
{
    if (filled.start == 0)
        return range;
    return range.first > 0 ? TimeRange{std::min(range.first, filled.start), std::max(range.last, filled.end)}
                           : TimeRange{filled.start, filled.end};
}

/// Nobody waits for what a connection that is switched off does not take.
template <class Connections>
bool IsInUse(const Connections& connections, int index)
{
    return index >= 0 && index < std::ssize(connections) && connections[index].active;
}

int ChannelIdOf(const CProject& project, int number)
{
    return number >= 1 && number <= project.channels.Count() ? project.channels[number - 1].settings.uniqueId : 0;
}

/// GUI thread.
Backlog BacklogOf(const CProject& project)
{
    Backlog backlog;
    const auto settings = Settings();
    const bool hasDatabase = IsInUse(settings->sqlConnections, project.settings.sqlConnection);
    {
        const std::scoped_lock lock(GapListLock());
        const std::scoped_lock remoteLock(project.remote.lock);
        if (hasDatabase)
            backlog.sql = Union(project.remote.sqlReupload, project.gaps.sqlRange);
        if (IsInUse(settings->cloudConnections, project.settings.cloudConnection))
            backlog.cloud = Union(project.remote.cloudReupload, project.gaps.cloudRange);
    }
    {
        const std::scoped_lock lock(AutoFileListLock());
        for (const AutoEresFileInfo& record : project.autoFiles.pendingRecords) {
            if (record.options == 0)
                backlog.electronicRecords += record.name;
        }
    }
    if (!hasDatabase)
        return backlog;
    const std::scoped_lock lock(SqlAlarmLock());
    for (const SQLAlarmInfo& record : project.alarms.sqlRecords)
        backlog.alarms[record.key] = {record, ChannelIdOf(project, record.channelNumber)};
    return backlog;
}

struct AwaitedRow {
    std::weak_ptr<CProject> project;
    TimeRange recorded;
    std::function<void()> work;
};

std::vector<AwaitedRow>& AwaitedRows()
{
    static std::vector<AwaitedRow> rows;
    return rows;
}

/// Channels may have been inserted meanwhile. 0 for one that is gone.
int FindChannel(const CProject& project, const KeptAlarm& alarm)
{
    if (ChannelIdOf(project, alarm.record.channelNumber) == alarm.channelId)
        return alarm.record.channelNumber;
    const auto hasId = [&](const Channel& channel) { return channel.settings.uniqueId == alarm.channelId; };
    const auto channel = std::ranges::find_if(project.channels, hasId);
    return channel != project.channels.end() ? channel->number : 0;
}

} // namespace

void KeepBacklog(const CProject& project, const std::stop_token& stop)
{
    Backlog backlog;
    if (project.IsRemoteView() || project.edit.isWorkingCopy ||
        !CallOnGuiThread(stop, [&] { backlog = BacklogOf(project); }))
        return;
    const std::scoped_lock lock(backlogsLock);
    Backlogs kept;
    const auto former = kept.Projects().find(project.settings.guid);
    if (former == kept.Projects().end() && backlog.IsEmpty())
        return;
    if (former != kept.Projects().end())
        backlog.alarms.merge(former->second.alarms);
    kept.Projects()[project.settings.guid] = std::move(backlog);
    kept.Store();
}

void ForgetKeptAlarms(const QUuid& project)
{
    const std::scoped_lock lock(backlogsLock);
    Backlogs kept;
    const auto backlog = kept.Projects().find(project);
    if (backlog == kept.Projects().end() || backlog->second.alarms.empty())
        return;
    backlog->second.alarms.clear();
    kept.Store();
}

void RestoreBacklog(CProject& project)
{
    if (project.IsRemoteView())
        return;
    std::unique_lock lock(backlogsLock);
    const Backlog backlog = Backlogs().Projects()[project.settings.guid];
    lock.unlock();
    if (backlog.IsEmpty())
        return;

    WidenReupload(project, project.remote.sqlReupload, backlog.sql);
    WidenReupload(project, project.remote.cloudReupload, backlog.cloud);
    {
        const std::scoped_lock filesLock(AutoFileListLock());
        for (const QString& name : backlog.electronicRecords)
            project.autoFiles.pendingRecords.push_back({name});
    }
    std::vector<SQLAlarmInfo> alarms;
    for (const auto& [key, alarm] : backlog.alarms) {
        alarms.push_back(alarm.record);
        alarms.back().channelNumber = FindChannel(project, alarm);
    }
    std::erase_if(alarms, [](const SQLAlarmInfo& alarm) { return alarm.channelNumber == 0; });
    std::ranges::sort(alarms, {}, &SQLAlarmInfo::startTime);
    ReturnSqlAlarmRecords(project, std::move(alarms));

    if (backlog.sql.first > 0 || !backlog.alarms.empty())
        Connected<SqlLogging>().StartSqlLoggingThread();
    if (backlog.cloud.first > 0)
        Connected<CloudUpload>().StartCloudUploadThread();
}

bool OwesRows(const CProject& project, TimeRange recorded)
{
    constexpr double LongestOutageSeconds = 7 * SecondsPerDay;
    // So long a service may take to be found away.
    constexpr double NoticeSeconds = 30;
    const double age = std::abs(GetLocalTimeSeconds() - recorded.last);
    if (age > LongestOutageSeconds || project.saving.freeSpace != FreeSpaceState::Normal)
        return false;
    const auto lacks = [&](TimeRange pending, ServiceJob rowDue, LoggingService service) {
        const double period = LoggingPeriod(service);
        const bool isPending =
            pending.first > 0 && recorded.first <= pending.last + period && recorded.last >= pending.first - period;
        return isPending || (project.IsMeasuring() && age < NoticeSeconds && project.run.serviceJobs.Has(rowDue));
    };
    const auto settings = Settings();
    const std::scoped_lock lock(project.remote.lock);
    return (IsInUse(settings->sqlConnections, project.settings.sqlConnection) &&
            lacks(project.remote.sqlReupload, ServiceJob::SqlRowDue, LoggingService::Sql)) ||
           (IsInUse(settings->cloudConnections, project.settings.cloudConnection) &&
            lacks(project.remote.cloudReupload, ServiceJob::CloudValuesDue, LoggingService::Cloud));
}

void OnceRowsAreSent(CProject& project, TimeRange recorded, const std::function<void()>& work)
{
    if (OwesRows(project, recorded))
        AwaitedRows().push_back({project.weak_from_this(), recorded, work});
    else
        work();
}

void FollowSentRows()
{
    std::vector<std::function<void()>> due;
    std::vector<std::shared_ptr<CProject>> projects;
    std::erase_if(AwaitedRows(), [&](const AwaitedRow& awaited) {
        const std::shared_ptr<CProject> project = awaited.project.lock();
        if (!project || OwesRows(*project, awaited.recorded))
            return !project;
        projects.push_back(project);
        due.push_back(awaited.work);
        return true;
    });
    for (const auto& work : due)
        work();
}
