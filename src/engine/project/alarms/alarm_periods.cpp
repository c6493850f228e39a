#include "engine/project/alarms/alarm_periods.h"

#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"

namespace {

/// More than a scan history can show; without a bound a flapping alarm would fill the memory over the months.
constexpr std::size_t MaxLivePeriods = 200000;

} // namespace

void AddAlarmRange(CProject& project, TimeValue start, TimeValue end)
{
    ProjectAlarms& alarms = project.alarms;
    std::scoped_lock lock(ChannelAlarmLock());
    if (!alarms.presentNow)
        return;

    std::vector<AlarmRangeInfo>& ranges = alarms.ranges;
    if (!alarms.presentBefore || ranges.empty()) {
        if (ranges.size() >= MaxLivePeriods)
            ranges.erase(ranges.begin(), ranges.begin() + MaxLivePeriods / 2);
        // A restored alarm was not raised in this measurement, and its delay may not be known yet.
        const TimeValue known = end != 0 ? end : project.run.scanTime.load();
        ranges.push_back({start != 0 ? start : known, known});
        return;
    }
    // An alarm that outlasts a clock set back goes on in a period of its own.
    if (end != 0 && end < ranges.back().end)
        ranges.push_back({end, end});
    AlarmRangeInfo& last = ranges.back();
    if (start != 0 && start < last.start)
        last.start = start;
    if (end != 0)
        last.end = end;
}

std::vector<AlarmRangeInfo> GetAlarmPeriods(const CProject& project, TimeValue from, TimeValue to)
{
    AlarmHistory history;
    AwaitAlarmReading(project, [&] { ReadAlarmFile(GetAlarmFileName(project), history, from, to, true); });

    std::vector<AlarmRangeInfo> periods;
    for (const AlarmHistoryListInfo& alarm : history) {
        if (alarm.endTime == 0) {
            if (&alarm == &history.back())
                periods.push_back({alarm.startTime, to});
        } else if (!periods.empty() && periods.back().end >= alarm.startTime) {
            periods.back().end = std::max(periods.back().end, alarm.endTime);
        } else {
            periods.push_back({alarm.startTime, alarm.endTime});
        }
    }
    return periods;
}
