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
        const ResourceAnalysisInfo* edited = Counterpart(source.settings.analyses, place, analysis);
        if (!edited)
            continue;
        if (edited->channels.positions.size() != analysis.channels.positions.size()) {
            ClearDataPoints(analysis);
            project.document.dataPointsDirty = true;
        }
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
        const int fired =
            report.automatic && (report.print || report.writeFile) ? report.schedule.IsDue(now) : ScheduleInfo::NotDue;
        if (fired == ScheduleInfo::NotDue)
            continue;
        // Reports end at a whole minute, and the next one begins there.
        const ScheduleInfo& schedule = report.schedule;
        DueReport each{.index = index, .lastReportTime = WholeMinute(schedule.previousRun), .end = WholeMinute(now)};
        if (fired != ScheduleInfo::IntervalDue) {
            const ScheduleEntry& entry = schedule.entries[fired - 1];
            each.period = entry.kind;
            each.end = PlannedTime(entry, now);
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
    const std::scoped_lock lock(RADataPointsLock());
    if (!wholeLists) {
        TakeAnalysisChannels(project, source);
        TakeReportChannels(project, source);
        return;
    }
    for (ResourceAnalysisInfo& analysis : project.settings.analyses)
        analysis.state = std::make_shared<RAState>(RAState{.dataPoints = analysis.state->dataPoints});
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
