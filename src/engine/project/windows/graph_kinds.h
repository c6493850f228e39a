#pragma once

// The codes and flag words of a trend. Window layouts store their numbers.

#include <cstdint>

inline constexpr int MaxGraphScreens = 5;
inline constexpr int MaxValueAxes = 10;

/// What the x axis shows.
enum class DisplayType : std::int32_t {
    AbsoluteTime = 0,
    RelativeTime = 1,
    RelativeHours = 2,
    XY = 3,      ///< the value of one channel
    Profile = 4, ///< the channel numbers, for one scan
};

/// How a trend window was opened.
enum class GraphWindowKind : std::int32_t {
    Trend = 0,
    Comparison = 3,
    DAFEditor = 4,
    Print = 5, ///< prints itself and closes
    Profile = 6,
    AlarmGraph = 7,
};

enum class ScreenKind : std::int32_t {
    Analog = 0,
    Digital = 1
};

enum class EventTextPosition : std::int32_t {
    AboveTrend = 0,
    FromTop = 1,
    FromBottom = 2
};

enum class GraphDisplayFlag : std::uint32_t {
    ConnectPoints = 0x1,
    FastDisplay = 0x4,
    DAFLimits = 0x8,
    CursorLine = 0x10, ///< the straight line through both cursors' points
    HideTripLines = 0x20,
    HideAxisChannel = 0x40,
    HideAxisDevice = 0x80,
    KeepOnNewFile = 0x100, ///< online, relative time: a new automatic file does not clear the window
    NoShift = 0x200,       ///< online: the curves end at the right edge
    EventTexts = 0x400,
    AlarmRanges = 0x800,
    EventDate = 0x1000,
    EventTime = 0x2000,
    EventTransparent = 0x4000,
    ProfileBars = 0x8000,
    ProfileBaseline = 0x10000,
    ProfileLimits = 0x20000,
    AlarmLimits = 0x40000,
    HideAxisComment = 0x80000,
    HideAxisTag = 0x100000,
};

/// What the next redraw has to do, or the running one.
enum class GraphUpdate : std::uint32_t {
    Abort = 0x1, ///< the running painter stops
    CloseAfterPaint = 0x2,
    Channels = 0x4,   ///< the curve lists are built anew
    KeepXRange = 0x8, ///< the x range was scrolled
    KeepControls = 0x10,
    ResetScrollBars = 0x20,
    Settings = 0x40, ///< the curves take their ranges, colours and texts anew
    RefillGroups = 0x100,
    KeepGroups = 0x200,
};

enum class PrintPending : std::int32_t {
    None,
    Opened,
    Posted,
    Printed
};

/// A range of the x axis, in its units. Both ends 0 means "not set".
struct AxisRange {
    double start = 0;
    double end = 0;

    double Span() const { return end - start; }
    bool IsUnset() const { return start == 0 && end == 0; }
    bool operator==(const AxisRange&) const = default;
};
