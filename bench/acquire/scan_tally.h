#pragma once

#include "engine/project/model/project.h"
#include "engine/project/recording/reading/recorded_data_reader.h"

#include <algorithm>
#include <cmath>

struct ScanTally {
    std::int64_t scans = 0;
    std::int64_t lost = 0; ///< missing from the data file, damaged, or without values
};

/// Of the recorded data from that time on.
inline ScanTally CountScans(CProject& project, TimeValue from)
{
    const double interval = project.settings.interval.seconds;
    ScanTally tally;
    RecordedDataReader reader(project, {.evaluate = false});
    reader.SeekTime(from);
    for (TimeValue previous = 0; reader.Next(); previous = reader.Time()) {
        ++tally.scans;
        if (previous != 0)
            tally.lost += std::lround((reader.Time() - previous) / interval) - 1;
        const auto stored = reader.Values().first(project.layout.storedChannelCount);
        tally.lost += !std::ranges::all_of(stored, [](const auto& value) { return IsStatusValid(value.status); });
    }
    return tally;
}
