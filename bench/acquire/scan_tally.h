#pragma once

#include "engine/project/model/project.h"
#include "engine/project/recording/reading/recorded_data_reader.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

/// When the machine let no thread run in time, whatever its priority.
struct MachineStall {
    TimeValue start = 0;
    TimeValue end = 0;
};

struct ScanTally {
    std::int64_t scans = 0;
    std::int64_t lost = 0;    ///< missing from the data file, damaged, or without values
    std::int64_t stalled = 0; ///< the same, but at a stall
    /// Of the lost, those without any value. Such a scan stands for an interval in which the instruments had yet to
    /// answer the scan before.
    std::int64_t passed = 0;
};

/// Of the recorded data from that time on. Says on standard error what the first losses are.
inline ScanTally CountScans(CProject& project, TimeValue from, const std::vector<MachineStall>& stalls = {})
{
    constexpr int MostReports = 20;
    const double interval = project.settings.interval.seconds;
    ScanTally tally;
    RecordedDataReader reader(project, {.evaluate = false});
    reader.SeekTime(from);
    int reports = 0;
    for (TimeValue previous = 0; reader.Next(); previous = reader.Time()) {
        ++tally.scans;
        const auto missing = previous == 0 ? 0 : std::lround((reader.Time() - previous) / interval) - 1;
        const auto invalid = std::ranges::count_if(project.layout.order, [&](const Channel* channel) {
            return !IsStatusValid(reader.Value(channel->number - 1).status);
        });
        // What is late spoils the scan that is due meanwhile, and the one behind it.
        const bool atStall = std::ranges::any_of(stalls, [&](const MachineStall& stall) {
            return reader.Time() >= stall.start - interval && previous <= stall.end + interval;
        });
        (atStall ? tally.stalled : tally.lost) += missing + (invalid > 0);
        tally.passed += !atStall && invalid == std::ssize(project.layout.order);
        if ((missing != 0 || invalid != 0) && ++reports <= MostReports)
            std::fprintf(stderr, "%.3f s: %ld scans missing before this one, %ld channels without a value\n",
                         reader.Time() - from, missing, static_cast<long>(invalid));
    }
    return tally;
}
