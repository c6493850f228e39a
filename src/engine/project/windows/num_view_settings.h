#pragma once

// What a numeric window is opened with, and window layouts keep. Plain values.

#include "common/flags.h"
#include "common/geometry/color.h"
#include "common/geometry/logical_font.h"
#include "common/time/calendar.h"

#include <optional>
#include <vector>

/// The lines above a channel's column, in this order.
enum class NumHeader : std::uint32_t {
    Number = 0x1,
    Unit = 0x2,
    Tag = 0x4,
    Comment = 0x8,
    ChannelName = 0x10,
    Device = 0x20,
};

/// How a table looks, on the screen and on paper.
struct NumTableLook {
    Flags<NumHeader> headers{NumHeader::Number, NumHeader::Unit};
    bool relativeTime = false;
    bool relativeHours = false; ///< not stored
    LogicalFont font{.height = -12, .weight = 100, .pitchAndFamily = 32, .faceName = QStringLiteral("Tahoma")};
    int pointSize = 90; ///< tenths of a point
    Color textColor = 0;
};

enum class NumViewMode {
    DataFile,
    ReferenceFile,
    FromTrend
};

struct NumViewSettings {
    NumViewMode mode = NumViewMode::DataFile;
    NumTableLook look = {};
    bool groupManagerShown = false;
    QString groupPath = {};
    std::vector<int> groupSelection = {}; ///< 0-based positions; empty for all
    bool groupSelectionValid = false;

    // Not stored.
    std::optional<TimeRange> range = {}; ///< across the automatic files; without those it means nothing
    std::optional<TimeValue> jumpTime = {};
};
