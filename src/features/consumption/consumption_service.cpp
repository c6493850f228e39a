#include "features/consumption/consumption_service.h"

#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "features/consumption/costs.h"
#include "features/consumption/data_points.h"
#include "features/consumption/definitions.h"

namespace {

/// The record at the same place or, where the list has changed since it was copied, the one of that name.
template <class Record>
const Record* Counterpart(const std::vector<Record>& source, std::size_t place, const Record& record)
{
    if (place < source.size() && source[place].name == record.name)
        return &source[place];
    const auto namesake = std::ranges::find(source, record.name, &Record::name);
    return namesake == source.end() ? nullptr : &*namesake;
}

void TakeAnalysisChannels(CProject& project, const CProject& source)
{
    std::vector<ResourceAnalysisInfo>& analyses = project.settings.analyses;
    for (std::size_t place = 0; place < analyses.size(); ++place) {
        ResourceAnalysisInfo& analysis = analyses[place];
        if (const ResourceAnalysisInfo* edited = Counterpart(source.settings.analyses, place, analysis))
            analysis.channels = edited->channels;
    }
}

void TakeReportChannels(CProject& project, const CProject& source)
{
    std::vector<RAReportInfo>& reports = project.settings.reports;
    for (std::size_t place = 0; place < reports.size(); ++place) {
        std::vector<RAReportItemInfo>& items = reports[place].items;
        const RAReportInfo* edited = Counterpart(source.settings.reports, place, reports[place]);
        for (std::size_t item = 0; edited && edited->items.size() == items.size() && item < items.size(); ++item)
            items[item].channels = edited->items[item].channels;
    }
}

/// When the fixed point that has just fired was to do so, however late it did.
TimeValue PlannedTime(const ScheduleEntry& entry, TimeValue now)
{
    if (entry.kind == ScheduleKind::Hourly)
        return TruncateToDay(now) + SplitTimeValue(now).hour * SecondsPerHour;
    const TimeValue today = TruncateToDay(now) + entry.hour * SecondsPerHour + entry.minute * SecondsPerMinute;
    return today <= now ? today : today - SecondsPerDay;
}

bool IsDayOf(const ScheduleEntry& entry, TimeValue time)
{
    if (entry.kind == ScheduleKind::Weekly)
        return GetWeekdayIndex(time) == entry.day;
    return entry.kind == ScheduleKind::Daily ||
           SplitTimeValue(time).day == std::min(entry.day + 1, GetDaysInMonth(time));
}

/// When the monthly report before this one was due.
TimeValue MonthBefore(const ScheduleEntry& entry, TimeValue point)
{
    TimeFields fields = SplitTimeValue(point);
    --fields.month;
    fields.day = 1;
    // A shorter month has its last day in place of that day.
    fields.day = std::min(entry.day + 1, GetDaysInMonth(MakeTimeValue(fields)));
    return MakeTimeValue(fields);
}

/// The fixed points that came while the computer was off. Of hours, the next one reports.
std::vector<DueReport> TakeMissedReports(ScheduleInfo& schedule, int index, TimeValue now)
{
    constexpr std::ptrdiff_t MostReports = 31;
    constexpr double LongestBreak = 366 * SecondsPerDay;
    std::vector<DueReport> missed;
    for (ScheduleEntry& entry : schedule.entries) {
        if (!entry.enabled || entry.kind == ScheduleKind::Hourly)
            continue;
        const TimeValue last = std::max(MakeTimeValue(entry.lastRun), now - LongestBreak);
        TimeValue point = TruncateToDay(last) + entry.hour * SecondsPerHour + entry.minute * SecondsPerMinute;
        // One of this minute is due in any case.
        for (; now - point >= SecondsPerMinute; point += SecondsPerDay) {
            if (point <= last || !IsDayOf(entry, point))
                continue;
            missed.push_back(
                {.index = index, .period = entry.kind, .lastReportTime = MonthBefore(entry, point), .end = point});
            entry.lastRun = SplitTimeValue(point);
        }
    }
    std::ranges::sort(missed, {}, &DueReport::end);
    missed.erase(missed.begin(), missed.end() - std::min(std::ssize(missed), MostReports));
    return missed;
}

TimeValue WholeMinute(TimeValue time)
{
    return std::floor(time / SecondsPerMinute) * SecondsPerMinute;
}

} // namespace

void ConsumptionService::LoadRADataPoints(CProject& project)
{
    if (!project.settings.analyses.empty())
        ::LoadRADataPoints(project);
}

void ConsumptionService::SaveRADataPoints(CProject& project)
{
    if (project.document.dataPointsDirty)
        ::SaveRADataPoints(project);
}

void ConsumptionService::InvalidateRADataPoints(CProject& project, TimeValue from, TimeValue to)
{
    ::InvalidateRADataPoints(project, {from, to});
}

void ConsumptionService::RenumberAnalysisChannels(CProject& project, const std::function<int(int number)>& renumber)
{
    for (ResourceAnalysisInfo& analysis : project.settings.analyses)
        RenumberChannels(analysis.channels, renumber);
    for (RAReportInfo& report : project.settings.reports)
        RenumberChannels(report.items, renumber);
}

std::vector<DueReport> ConsumptionService::TakeDueReports(CProject& project, TimeValue now)
{
    std::vector<DueReport> due;
    for (int index = 0; index < std::ssize(project.settings.reports); ++index) {
        RAReportInfo& report = project.settings.reports[index];
        if (!report.automatic || (!report.print && !report.writeFile))
            continue;
        // So does a measurement begin that goes on after an interruption.
        if (report.schedule.watchedSince == 0) {
            std::ranges::move(TakeMissedReports(report.schedule, index, now), std::back_inserter(due));
            report.schedule.watchedSince = now;
        }
        const int fired = report.schedule.IsDue(now);
        if (fired == ScheduleInfo::NotDue)
            continue;
        // Reports end at a whole minute, and the next one begins there.
        const ScheduleInfo& schedule = report.schedule;
        DueReport each{.index = index, .lastReportTime = WholeMinute(schedule.previousRun), .end = WholeMinute(now)};
        if (fired != ScheduleInfo::IntervalDue) {
            const ScheduleEntry& entry = schedule.entries[fired - 1];
            each.period = entry.kind;
            each.end = PlannedTime(entry, now);
            if (entry.kind == ScheduleKind::Monthly)
                each.lastReportTime = MonthBefore(entry, each.end);
        }
        due.push_back(each);
    }
    return due;
}

void ConsumptionService::ResetReportSchedules(CProject& project, TimeValue time)
{
    for (RAReportInfo& report : project.settings.reports)
        report.schedule.Reset(time);
}

void ConsumptionService::TakeOverAnalyses(CProject& project, const CProject& source, bool wholeLists)
{
    std::unique_lock lock(RADataPointsLock());
    if (!wholeLists) {
        TakeAnalysisChannels(project, source);
        TakeReportChannels(project, source);
        lock.unlock();
        for (const ResourceAnalysisInfo& analysis : project.settings.analyses)
            FollowCounters(project, analysis);
        return;
    }
    for (ResourceAnalysisInfo& analysis : project.settings.analyses)
        analysis.state = std::make_shared<RAState>(
            RAState{.dataPoints = analysis.state->dataPoints, .counters = analysis.state->counters});
    for (RAReportInfo& report : project.settings.reports)
        report.inEdit = false;
}

bool ConsumptionService::HasAutomaticReport(const CProject& project)
{
    return std::ranges::any_of(project.settings.reports, &RAReportInfo::automatic);
}

std::vector<AnalysisPeriod> ConsumptionService::ComputeRAPeriods(CProject& project, TimeValue end)
{
    std::vector<AnalysisPeriod> periods;
    for (const ResourceAnalysisInfo& analysis : project.settings.analyses)
        periods.push_back(
            {analysis.name, static_cast<int>(analysis.range), ComputeRAPeriod(analysis, end).range.first});
    return periods;
}

void ConsumptionService::LoadResourceCosts()
{
    LoadConsumptionCosts();
}
