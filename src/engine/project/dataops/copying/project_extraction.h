#pragma once

#include "common/time/calendar.h"
#include "engine/project/dataops/copying/range_copy.h"

#include <QString>
#include <optional>

// Copying a project into a new project file. GUI thread; the project's data must not be written meanwhile.

class CProject;

enum class ExtractedData {
    None,
    Ask, ///< whether to copy data, and of which time
    Range,
    WholeFile, ///< byte for byte, whatever times it holds
};

struct Extraction {
    ExtractedData data = ExtractedData::Ask;
    TimeRange range = {};
    QString targetPath = {};               ///< empty: the user chooses it and the channels, and may make further copies
    QString dataFile = {};                 ///< empty for the project's; a range is then taken from all automatic files
    std::optional<BlockSpans> blocks = {}; ///< with `Range`: exactly these, whatever their times
    Flags<CopyFlag> flags = {};
};

/// True when a copy was made with all that belongs to it.
bool ExtractDataRange(CProject& project, const Extraction& extraction = {});

struct TimeRangeChoice {
    bool wholeRecording = false; ///< else the range must touch the data file that is read
    bool exclusiveEnd = false;
};

/// Asks until the range touches recorded data; nothing when cancelled.
std::optional<TimeRange> SelectTimeRange(const CProject& project, TimeRange preset, TimeRangeChoice choice = {});
