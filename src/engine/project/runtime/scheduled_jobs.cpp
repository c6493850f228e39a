#include "engine/project/runtime/scheduled_jobs.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/time/calendar.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "common/time/waits.h"
#include "engine/hooks/data_logging.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/hooks/script_host.h"
#include "engine/project/file/online_recovery.h"
#include "engine/project/file/relocation.h"
#include "engine/project/logging/logging_means.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/writing/export_line.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <mutex>

namespace {

/// Keeps the scan of the due second for the next printout.
constexpr double RangeEndMargin = 0.01;

struct DueJobs {
    std::vector<int> statistics;
    std::vector<int> alarmLists;
    std::vector<DueReport> reports;
    bool exportLine = false;
};

std::vector<int> TakeDueEntries(auto& entries, TimeValue now)
{
    std::vector<int> due;
    for (int index = 0; index < std::ssize(entries); ++index) {
        if (entries[index].enabled && entries[index].schedule.IsDue(now) != ScheduleInfo::NotDue)
            due.push_back(index);
    }
    return due;
}

DueJobs TakeDueJobs(CProject& project, TimeValue now)
{
    // The measurement thread resets the schedules when a file ends or the clock jumps.
    const std::scoped_lock lock(project.history.lock);
    AutomationSettings& automation = project.settings.automation;
    AutoExportSettings& autoExport = automation.autoExport;
    return {TakeDueEntries(automation.scheduledStatisticPrints, now),
            TakeDueEntries(automation.scheduledAlarmPrints, now),
            Connected<ResourceAnalyses>().TakeDueReports(project, now),
            autoExport.byScheduler && autoExport.schedule.IsDue(now) != ScheduleInfo::NotDue};
}

void PrepareRecordedData(CProject& project)
{
    {
        const ProjectLock lock(project);
        SaveData(project, {.flush = true});
    }
    if (project.settings.autoFile.IsOn())
        ScanAutoFiles(project);
}

TimeValue ReportStart(const DueReport& report)
{
    const TimeValue end = report.end;
    if (report.period == ScheduleKind::Hourly) {
        // The beginning of summer time skips an hour, and with it the report of the one before.
        const double missing = end - SecondsPerHour - report.lastReportTime;
        const bool skippedOne = missing > SecondsPerMinute && missing <= SecondsPerHour;
        return end - (skippedOne ? 2 : 1) * SecondsPerHour;
    }
    if (report.period == ScheduleKind::Daily)
        return end - SecondsPerDay;
    if (report.period == ScheduleKind::Weekly)
        return end - DaysPerWeek * SecondsPerDay;
    return report.lastReportTime;
}

/// A printout that is due. The scan that closes its period may still be under way, or what it needs out of reach.
struct WaitingPrintout {
    std::weak_ptr<CProject> project;
    TimeRange period; ///< an end of 0 waits for no scan
    std::function<void(CProject&)> queue;
    TimeValue since = GetLocalTimeSeconds();
};

/// GUI thread only.
std::vector<WaitingPrintout>& WaitingPrintouts()
{
    static std::vector<WaitingPrintout> printouts;
    return printouts;
}

std::mutex arrivalLock;
std::vector<WaitingPrintout> arrived; ///< from any thread

TimeValue RangeStart(const PrintRange& range, const ScheduleInfo& schedule)
{
    return std::floor(ComputeRelativeStartTime(range.mode == PrintRangeMode::Last, range.count,
                                               static_cast<RelativeTimeUnit>(range.unit), schedule.previousRun));
}

/// Others may insert channels while the printout waits.
template <class Options, class Queue>
auto FollowingChannels(const CProject& project, const Options& options, Queue queue)
{
    return [=, ids = ChannelIds(project)](CProject& printed) {
        Options due = options;
        if (FollowChosenChannels(due.channels, ids, printed) || !due.selectedChannels)
            queue(printed, due);
    };
}

void AddStatistics(CProject& project, int index, TimeValue now)
{
    const ScheduledStatisticPrint& entry = project.settings.automation.scheduledStatisticPrints[index];
    const TimeValue from = RangeStart(entry.options.range, entry.schedule);
    const TimeValue to = now - RangeEndMargin;
    WriteTrace(FormatDateTime(from) + '-' + FormatDateTime(to));
    const auto queue = [from, to](CProject& printed, const StatisticPrintOptions& options) {
        Connected<PrintQueue>().QueueStatisticsPrintJob(printed, options, {from, to}, {});
    };
    WaitingPrintouts().push_back(
        {project.weak_from_this(), {from, 0}, FollowingChannels(project, entry.options, queue)});
}

void AddAlarmList(CProject& project, int index, TimeValue now)
{
    const ScheduledAlarmPrint& entry = project.settings.automation.scheduledAlarmPrints[index];
    AlarmPrintOptions options = entry.options;
    options.spanStart = RangeStart(options.range, entry.schedule);
    options.spanEnd = now - RangeEndMargin;
    options.range.mode = PrintRangeMode::ExplicitSpan;
    const auto queue = [](CProject& printed, const AlarmPrintOptions& due) {
        Connected<PrintQueue>().QueueAlarmListPrintJob(printed, {.options = due});
    };
    WaitingPrintouts().push_back(
        {project.weak_from_this(), {options.spanStart, 0}, FollowingChannels(project, options, queue)});
}

void AddReport(CProject& project, const DueReport& due)
{
    const TimeRange period{ReportStart(due), due.end};
    const auto queue = [period, index = due.index,
                        name = project.settings.reports.at(due.index).name](CProject& owner) {
        // The user may have changed the list while the report waited.
        const std::vector<RAReportInfo>& reports = owner.settings.reports;
        const bool isInPlace = index < std::ssize(reports) && reports[index].name == name;
        const auto found = isInPlace ? reports.begin() + index : std::ranges::find(reports, name, &RAReportInfo::name);
        if (found != reports.end())
            Connected<PrintQueue>().QueueRAReportJob(owner, static_cast<int>(found - reports.begin()), period.first,
                                                     period.last);
    };
    WaitingPrintouts().push_back({project.weak_from_this(), period, queue});
}

/// The reading that closes the period comes with the next scan that is saved.
bool IsPeriodRecorded(const CProject& project, const WaitingPrintout& printout)
{
    const double longestWait = SavingInterval(project.settings) + SecondsPerMinute;
    return !project.run.state.Has(RunState::Polling) || project.recording.lastSaveTime >= printout.period.last ||
           std::abs(GetLocalTimeSeconds() - printout.since) > longestWait;
}

/// While the project's drive is away, nobody can read what was recorded there before.
bool LacksDataAtHome(const CProject& project, TimeValue start)
{
    if (!project.run.state.HasAny({RunState::Polling, RunState::Paused}) || !project.saving.inAlternativeFolder)
        return false;
    const std::vector<AFInfo> filesAtHome = ListFilesAtHome(project);
    const std::scoped_lock lock(DataFileLock());
    const TimeValue first = project.recorded.totalRange.first;
    // Of automatic files, the oldest may have been deleted since.
    const TimeValue leaving = filesAtHome.empty() ? first : std::min<TimeValue>(first, filesAtHome.front().fileTime);
    return first == 0 || leaving > start;
}

std::vector<WaitingPrintout> TakeCompletePrintouts(CProject& project)
{
    {
        const std::scoped_lock lock(arrivalLock);
        std::ranges::move(std::exchange(arrived, {}), std::back_inserter(WaitingPrintouts()));
    }
    std::vector<WaitingPrintout> complete;
    std::erase_if(WaitingPrintouts(), [&](const WaitingPrintout& printout) {
        const std::shared_ptr<CProject> owner = printout.project.lock();
        if (owner.get() != &project)
            return !owner;
        const bool isComplete = IsPeriodRecorded(project, printout) && !LacksDataAtHome(project, printout.period.first);
        if (isComplete)
            complete.push_back(printout);
        return isComplete;
    });
    return complete;
}

template <class Connections>
bool MayUseConnection(const CProject& project, const Connections& connections, int index)
{
    return !project.run.kind.HasAny({RunKind::Reference, RunKind::Test}) && index >= 0 &&
           index < std::ssize(connections) && connections[index].active;
}

} // namespace

bool QueueWaitingPrintouts(CProject& project)
{
    const std::vector<WaitingPrintout> printouts = TakeCompletePrintouts(project);
    if (!printouts.empty() && project.run.state.Has(RunState::Polling))
        PrepareRecordedData(project);
    for (const WaitingPrintout& printout : printouts)
        printout.queue(project);
    return !printouts.empty();
}

void RunScheduledJobs(CProject& project)
{
    if (!project.run.state.Has(RunState::Polling) || project.run.scanCount == 0) {
        QueueWaitingPrintouts(project);
        return;
    }
    // Any other second will do, so that a clock set back does not silence the schedules.
    const TimeValue now = std::floor(GetLocalTimeSeconds());
    if (std::exchange(project.run.lastScheduledSecond, now) == now)
        return;

    const DueJobs due = TakeDueJobs(project, now);
    for (const int index : due.statistics)
        AddStatistics(project, index, now);
    for (const int index : due.alarmLists)
        AddAlarmList(project, index, now);
    for (const DueReport& report : due.reports)
        AddReport(project, report);
    const bool hasPrintouts = QueueWaitingPrintouts(project);
    if (due.exportLine) {
        PrepareRecordedData(project);
        SaveExportData(project);
    }

    const bool scriptQueued = Connected<ScriptHost>().CallScriptEvent(project, ScriptEvent::Scheduler);
    if (hasPrintouts || scriptQueued)
        SaveOnlineRecoveryParameters(project);
}

void QueueOnceInReach(CProject& project, TimeValue start, const std::function<void(CProject&)>& queue)
{
    const std::scoped_lock lock(arrivalLock);
    arrived.push_back({project.weak_from_this(), {start, 0}, queue});
}

void ResetSchedules(CProject& project, TimeValue time, bool setFileStart)
{
    if (time == 0)
        time = project.run.startTime;
    if (setFileStart)
        project.autoFiles.fileStartTime = time;

    const std::scoped_lock lock(project.history.lock);
    AutomationSettings& automation = project.settings.automation;
    for (ScheduledStatisticPrint& entry : automation.scheduledStatisticPrints)
        entry.schedule.Reset(time);
    for (ScheduledAlarmPrint& entry : automation.scheduledAlarmPrints)
        entry.schedule.Reset(time);
    automation.scripts.schedule.Reset(time);
    automation.autoExport.schedule.Reset(time);
    Connected<ResourceAnalyses>().ResetReportSchedules(project, time);
}

namespace {

/// Calls `visit` with a name for each schedule that is in use. The project's `history.lock` is held.
template <class Visit>
void VisitSchedules(CProject& project, Visit visit)
{
    AutomationSettings& automation = project.settings.automation;
    for (std::size_t index = 0; index < automation.scheduledStatisticPrints.size(); ++index) {
        if (ScheduledStatisticPrint& entry = automation.scheduledStatisticPrints[index]; entry.enabled)
            visit(Format("Statistics %d", index), entry.schedule);
    }
    for (std::size_t index = 0; index < automation.scheduledAlarmPrints.size(); ++index) {
        if (ScheduledAlarmPrint& entry = automation.scheduledAlarmPrints[index]; entry.enabled)
            visit(Format("Alarms %d", index), entry.schedule);
    }
    if (automation.scripts[ScriptEvent::Scheduler].enabled)
        visit("Script", automation.scripts.schedule);
    if (automation.autoExport.byScheduler)
        visit("Export", automation.autoExport.schedule);
    for (RAReportInfo& report : project.settings.reports) {
        if (report.automatic)
            visit("Report " + report.name, report.schedule);
    }
}

} // namespace

ScheduleCopies CopySchedules(CProject& project)
{
    ScheduleCopies copies;
    const std::scoped_lock lock(project.history.lock);
    VisitSchedules(project, [&](const QString& name, const ScheduleInfo& schedule) { copies[name] = schedule; });
    return copies;
}

void ContinueSchedules(CProject& project, const ScheduleCopies& before)
{
    ResetSchedules(project, GetLocalTimeSeconds());
    const std::scoped_lock lock(project.history.lock);
    VisitSchedules(project, [&](const QString& name, ScheduleInfo& schedule) {
        if (const auto same = before.find(name); same != before.end() && same->second.Format() == schedule.Format())
            schedule = same->second;
    });
}

void InitCloudUpload(CProject& project)
{
    const bool wasActive = project.run.cloudActive;
    project.run.cloudActive =
        MayUseConnection(project, Settings()->cloudConnections, project.settings.cloudConnection) &&
        Connected<CloudUpload>().StartCloudUploadThread();
    if (!project.run.cloudActive)
        return;
    if (!wasActive)
        ResetLoggingMeans(project, LoggingService::Cloud);
    project.run.lastCloudTime = GetLocalTimeSeconds();
    project.run.serviceJobs.Set(ServiceJob::StartCloudUpload);
}

void InitSqlLogging(CProject& project)
{
    const bool wasActive = project.run.sqlActive;
    project.run.sqlActive = MayUseConnection(project, Settings()->sqlConnections, project.settings.sqlConnection) &&
                            Connected<SqlLogging>().StartSqlLoggingThread();
    if (!project.run.sqlActive)
        return;
    if (!wasActive) {
        ResetLoggingMeans(project, LoggingService::Sql);
        project.run.serviceJobs.Set(ServiceJob::CompareSqlColumns);
    }
    project.run.lastSqlTime = GetLocalTimeSeconds();
    project.run.serviceJobs.Set(ServiceJob::StartSqlLogging);
}

void FollowChangedConnections(const BaseConfigInfo& before)
{
    const auto now = Settings();
    const auto isSameCloud = [](const CloudInfo& a, const CloudInfo& b) {
        return a.active == b.active && a.url == b.url;
    };
    const auto isSameDatabase = [](const SQLInfo& a, const SQLInfo& b) {
        return a.active == b.active && a.connectionString == b.connectionString;
    };
    const bool cloudChanged = !std::ranges::equal(now->cloudConnections, before.cloudConnections, isSameCloud);
    const bool sqlChanged = !std::ranges::equal(now->sqlConnections, before.sqlConnections, isSameDatabase);
    if (!cloudChanged && !sqlChanged)
        return;
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (!project->IsMeasuring())
            continue;
        const ProjectLock lock(*project);
        if (cloudChanged)
            InitCloudUpload(*project);
        if (sqlChanged)
            InitSqlLogging(*project);
    }
}
