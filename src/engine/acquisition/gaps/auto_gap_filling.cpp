#include "engine/acquisition/gaps/auto_gap_filling.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/dataops/gaps/gap_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/settings/program/settings.h"

#include <map>

namespace {

constexpr int GapTraceCategory = 1110;
constexpr int FirstAnalysisMinute = 5;
constexpr double AnalysedScans = 86400;
constexpr double MaxAnalysedSeconds = 200000;
constexpr int BusyWaitMilliseconds = 1000;

/// By device index.
using GapTable = std::map<int, TimeRange>;

void TraceClock(const char* format)
{
    TraceCategory(GapTraceCategory, Format(format, FormatDateTime(GetLocalTimeSeconds())));
}

void FindGaps(CProject& project, TimeValue end, GapTable& gaps, const std::stop_token& stop)
{
    std::vector<int> devices;
    TimeValue start = end;
    {
        const std::scoped_lock lock(project.history.lock);
        start -= std::min(AnalysedScans * project.settings.interval.seconds, MaxAnalysedSeconds);
        for (const Channel& channel : project.channels)
            devices.push_back(channel.IsMath() ? NoDevice : channel.run.deviceIndex);
    }
    TraceCategory(GapTraceCategory, ">>>" + project.files.path.Get());
    TraceCategory(GapTraceCategory,
                  Format("AutoGapFilling Analysis %s-%s", FormatDateTime(start), FormatDateTime(end)));
    TraceClock("AutoGapFilling Search Starttime: %s");

    RecordedDataReader reader(project, {.range = TimeRange{start, end}, .evaluate = false});
    reader.SeekTime(start);
    while (!stop.stop_requested() && reader.Next()) {
        // A later time is of the first pass through a repeated hour; the second follows.
        if (reader.Time() > end)
            continue;
        const auto values = reader.StoredValues();
        for (std::size_t position = 0; position < std::min(devices.size(), values.size()); ++position) {
            if (devices[position] < 0 || !IsStatusNoData(values[position].status))
                continue;
            // Several projects may scan the device: the gap spans what any of them lacks.
            TimeRange& gap = gaps.try_emplace(devices[position], TimeRange{reader.Time(), reader.Time()}).first->second;
            gap = {std::min(gap.first, reader.Time()), std::max(gap.last, reader.Time())};
        }
    }
    TraceClock("AutoGapFilling Search Endtime: %s");
}

GapTable FindGapsOfRunningProjects(const std::stop_token& stop)
{
    GapTable gaps;
    const TimeValue end = GetLocalTimeSeconds();
    const auto projects = TheEngine().RunningProjects();
    for (auto each = projects->rbegin(); each != projects->rend(); ++each) {
        CProject& project = **each;
        while (!stop.stop_requested() && (project.edit.takingOver || project.saving.underMaintenance))
            SleepMilliseconds(BusyWaitMilliseconds);
        if (stop.stop_requested())
            break;
        if (TheEngine().FindRunningProject(project.settings.guid) && !project.run.state.Has(RunState::StopRequested))
            FindGaps(project, end, gaps, stop);
    }
    return gaps;
}

} // namespace

AutoGapFilling::AutoGapFilling() : m_lastAnalysisDay(SplitTimeValue(GetLocalTimeSeconds()).day) {}

bool AutoGapFilling::RunPass(const std::stop_token& stop)
{
    if (TheEngine().IsSuspended() || !Settings()->gapFilling.dailyDataCheck)
        return false;
    const TimeFields now = SplitTimeValue(GetLocalTimeSeconds());
    if (now.day == m_lastAnalysisDay || now.minute < FirstAnalysisMinute)
        return false;
    m_lastAnalysisDay = now.day;

    for (const auto& [device, gap] : FindGapsOfRunningProjects(stop)) {
        TraceCategory(GapTraceCategory,
                      Format("%s: %s-%s", GetDevice(device).name, FormatDateTime(gap.first), FormatDateTime(gap.last)),
                      "AutoGapFilling");
        RequestGapFilling(device, gap);
    }
    return true;
}
