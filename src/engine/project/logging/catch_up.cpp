#include "engine/project/logging/catch_up.h"

#include "common/log/guarded.h"
#include "common/system/gui_call.h"
#include "common/time/clock.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/file/relocation.h"
#include "engine/project/lifecycle/kept_backlog.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/reading/recorded_data_reader.h"

#include <atomic>
#include <cmath>

namespace {

constexpr double OutageLeadSeconds = 10;
/// So long may data take to reach the file, and further gaps to be filled.
constexpr double SettlingSeconds = 120;
constexpr double KeepSeconds = 60;
constexpr double LongestRunSeconds = 20;
constexpr double LongestWaitForDrive = 3 * SecondsPerDay;
constexpr int RowPauseMilliseconds = 100;

std::atomic<int> interruptions = 0;

TimeRange& PendingRange(CProject& project, LoggingService service)
{
    return service == LoggingService::Cloud ? project.remote.cloudReupload : project.remote.sqlReupload;
}

bool HasSettled(TimeValue time)
{
    return std::abs(GetLocalTimeSeconds() - time) > SettlingSeconds;
}

void AdoptFilledGaps(CProject& project, LoggingService service)
{
    const std::scoped_lock lock(GapListLock());
    RecalculationRange& filled = service == LoggingService::Cloud ? project.gaps.cloudRange : project.gaps.sqlRange;
    if (filled.start == 0 || !HasSettled(filled.requestTime))
        return;
    WidenReupload(project, PendingRange(project, service), {filled.start, filled.end});
    filled = {};
}

/// While the project's drive is away, nobody can read what was recorded there before. One that never returns must not
/// hold back the rows of all later outages.
bool IsWithinReach(const CProject& project, TimeRange range)
{
    if (!project.saving.inAlternativeFolder)
        return true;
    const std::vector<AFInfo> filesAtHome = ListFilesAtHome(project);
    const std::scoped_lock lock(DataFileLock());
    const TimeValue first = project.recorded.totalRange.first;
    // Of automatic files, the oldest may have been deleted since.
    const TimeValue leaving = filesAtHome.empty() ? first : filesAtHome.front().fileTime;
    return first > 0 && (first <= range.first || std::abs(GetLocalTimeSeconds() - leaving) > LongestWaitForDrive);
}

/// The range stays pending during a run, so that the next start of the program goes on with one that was broken off.
TimeRange CopyPendingRange(CProject& project, LoggingService service)
{
    const std::scoped_lock lock(project.remote.lock);
    return PendingRange(project, service);
}

bool HasPendingRange(CProject& project, LoggingService service)
{
    AdoptFilledGaps(project, service);
    const TimeRange pending = CopyPendingRange(project, service);
    return pending.first > 0 && IsWithinReach(project, pending);
}

/// A range that has grown during the run begins anew.
void ReplacePendingRange(CProject& project, LoggingService service, TimeRange former, TimeRange left)
{
    const std::scoped_lock lock(project.remote.lock);
    TimeRange& pending = PendingRange(project, service);
    if (pending.first == former.first && pending.last == former.last)
        pending = left;
}

/// One run over the scans after `window.first`.
struct MeansRun {
    const CProject& project;
    const std::stop_token& stop;
    const CatchUp::Sender& send;
    TimeRange window;
    double period;
    std::vector<bool> isCounter = {}; ///< by channel position
    bool isMoreToCome = false;        ///< the latest scans of a running project are still in its buffer
    int interruptionsBefore = interruptions;
    TimeValue reached = window.first; ///< all up to here has got through

    /// False when it has ended early.
    bool Read(RecordedDataReader& reader)
    {
        const double start = GetPerformanceSeconds();
        std::vector<RunningSum> sums(reader.Values().size());
        TimeValue latest = reached;
        for (const BlockSpan& span : reader.Blocks().FindSpans(window)) {
            for (reader.SeekBlock(span.first); reader.Next() && reader.BlockNumber() < span.end;) {
                if (stop.stop_requested() || IsInTheWay())
                    return false;
                if (reader.Time() <= window.first)
                    continue;
                AddScan(reader.Values(), sums);
                latest = reader.Time();
                if (std::abs(latest - reached) < period)
                    continue;
                if (!SendRow(latest, sums) || GetPerformanceSeconds() - start > LongestRunSeconds)
                    return false;
                SleepMilliseconds(RowPauseMilliseconds);
            }
        }
        // A measurement may have ended before the last row was full.
        return isMoreToCome || latest == reached || SendRow(latest, sums);
    }

    bool IsInTheWay() const
    {
        return project.edit.takingOver || interruptions != interruptionsBefore || project.document.closePending;
    }

    void AddScan(std::span<const ComputedValue> values, std::vector<RunningSum>& sums) const
    {
        for (std::size_t position = 0; position < sums.size(); ++position) {
            if (IsStatusValid(values[position].status))
                AddToMean(sums[position], values[position].value, isCounter[position]);
        }
    }

    bool SendRow(TimeValue time, std::vector<RunningSum>& sums)
    {
        MeanRow row{.time = time};
        for (RunningSum& sum : sums)
            row.means.push_back(TakeMean(sum));
        if (!send(row))
            return false;
        reached = time;
        return true;
    }
};

} // namespace

void InterruptCatchUps()
{
    ++interruptions;
}

void CatchUp::BeginPass()
{
    m_formerPass = std::exchange(m_pass, GetLocalTimeSeconds());
}

void CatchUp::NoteRow(const CProject& project, TimeValue time)
{
    m_latestRows[project.settings.guid] = time;
}

void CatchUp::BeginOutage(CProject& project, TimeValue time)
{
    const QUuid& guid = project.settings.guid;
    const auto [entry, isNew] = m_outages.try_emplace(guid, Outage{{m_formerPass.value_or(time), time}});
    auto& [range, isClockSetBack] = entry->second;
    isClockSetBack |= time < range.last;
    if (isNew || isClockSetBack)
        range.first = std::min(range.first, time - OutageLeadSeconds);
    if (const auto row = m_latestRows.find(guid); isNew && row != m_latestRows.end() && row->second <= time)
        range.first = std::max(range.first, row->second + LoggingPeriod(m_service));
    range.last = std::max(range.last, time);
    WidenReupload(project, PendingRange(project, m_service), range);
}

bool CatchUp::EndOutage(CProject& project, std::optional<TimeValue> dueRow)
{
    const auto outage = m_outages.extract(project.settings.guid);
    if (outage.empty())
        return false;
    const TimeValue now = GetLocalTimeSeconds();
    const auto [range, isClockSetBack] = outage.mapped();
    TimeRange& pending = PendingRange(project, m_service);
    if (isClockSetBack || now < range.last) {
        WidenReupload(project, pending, {std::min(range.first, now), std::max(range.last, now)});
        return true;
    }
    if (dueRow)
        NoteRow(project, *dueRow);
    // A run reads one period more on either side.
    const TimeValue last = dueRow.value_or(now) - LoggingPeriod(m_service);
    const std::scoped_lock lock(project.remote.lock);
    pending.last = pending.last > range.last ? std::max(pending.last, last) : last;
    return true;
}

void CatchUp::KeepOutages(const std::stop_token& stop)
{
    const double now = GetPerformanceSeconds();
    if (now - m_keptAt < KeepSeconds)
        return;
    m_keptAt = now;
    for (const std::shared_ptr<CProject>& project : ProjectsToLog()) {
        if (HasOutage(project->settings.guid))
            KeepBacklog(*project, stop);
    }
}

std::shared_ptr<CProject> CatchUp::NextProject(const std::function<bool(const CProject&)>& canServe)
{
    std::vector<std::shared_ptr<CProject>> projects = ProjectsToLog();
    std::erase_if(projects, [&](const auto& project) {
        // Rows that lack what formulas give would not be sent again.
        return project->document.closePending || project->run.condition.Has(ProjectState::MathNotReady) ||
               HasOutage(project->settings.guid) || !canServe(*project) || !HasPendingRange(*project, m_service);
    });
    return projects.empty() ? nullptr : projects[m_turn++ % projects.size()];
}

void CatchUp::SendPending(CProject& project, const std::stop_token& stop, const std::function<void()>& describe,
                          const Sender& send) const
{
    const TimeRange pending = CopyPendingRange(project, m_service);
    const double period = LoggingPeriod(m_service);
    MeansRun run{project, stop, send, {pending.first - period, pending.last + period}, period};
    std::optional<RecordedDataReader> reader;
    CallOnGuiThread(stop, [&] {
        if (project.edit.takingOver || project.document.closing)
            return;
        describe();
        for (const Channel& channel : project.channels)
            run.isCounter.push_back(channel.settings.type == ChannelType::Integrator);
        reader.emplace(project, ReadOptions{.range = run.window});
    });

    run.isMoreToCome =
        reader && project.IsMeasuring() && reader->Blocks().Range().last < run.window.last && !HasSettled(pending.last);
    const bool readThrough = reader && reader->HasData() && Guarded("CatchUp", [&] { return run.Read(*reader); });
    if (run.isMoreToCome)
        project.run.jobs.Set(ProjectJob::SaveNow);
    const bool isDone = readThrough && !run.isMoreToCome;
    ReplacePendingRange(project, m_service, pending,
                        isDone ? TimeRange() : TimeRange{run.reached + period, pending.last});
    // An earlier run may have left that range, and the next one would send it again after a power cut.
    if (isDone)
        KeepBacklog(project, stop);
}
