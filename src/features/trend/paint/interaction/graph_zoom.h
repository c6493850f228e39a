#pragma once

// Changing what part of the data a trend shows. None of it paints: where a function gives true, the window redraws.
// GUI thread.

#include "common/geometry/rect.h"
#include "common/time/calendar.h"
#include "engine/project/windows/graph_kinds.h"

#include <array>
#include <deque>
#include <optional>
#include <vector>

struct GraphState;

/// The ranges that a trend has been zoomed to.
class ZoomHistory {
public:
    static constexpr std::size_t MaxEntries = 50;

    bool IsEmpty() const { return m_entries.empty(); }
    bool HasPrevious() const { return m_index > 0; }
    bool HasNext() const { return m_index + 1 < m_entries.size(); }

    void PushZoom(const GraphState& state);
    bool PreviousZoom(GraphState& state);
    bool NextZoom(GraphState& state);
    void Clear();

private:
    struct GVZoomChannelInfo {
        double minimum;
        double maximum;
    };
    struct GVZoomInfo {
        AxisRange x;
        std::array<std::vector<GVZoomChannelInfo>, MaxGraphScreens> screens;
    };

    void RestoreZoom(GraphState& state) const;

    std::deque<GVZoomInfo> m_entries;
    std::size_t m_index = 0;
};

struct ZoomChoice {
    bool x = false;
    bool y = false;
    bool exact = false; ///< the value ranges are not rounded to a scale
};

/// The first screen whose plot holds the point.
std::optional<int> FindScreenAt(const GraphState& state, Point point);

/// Zooms to the band, and notes the ranges before and after in the history.
bool ApplyRubberBandZoom(GraphState& state, ZoomHistory& history, Point anchor, Point end, ZoomChoice choice);

enum class ZoomDirection {
    Out,
    In
};

bool XZoomStep(GraphState& state, ZoomDirection direction);
void ToggleXAutoScale(GraphState& state);

enum class ResetRange {
    Total,  ///< the whole file, or all of the scan history
    Default ///< what the window was opened with
};

/// Whether the two differ, so that the user has to choose.
bool HasDefaultRange(const GraphState& state);
/// `givenSection` is what the opener asked for, when `sectionGiven` says that it did.
void ResetZoom(GraphState& state, ResetRange range, TimeRange givenSection);
void CenterValueAxes(GraphState& state);

/// Switches to the automatic file that holds the start, when the file shown does not, and cuts the range to it.
bool SelectAutoFileForRange(GraphState& state, TimeRange& range);
/// The manual zoom, by clock times or in hours from the start of the data.
void ZoomToTimes(GraphState& state, TimeRange range);
void ZoomToHours(GraphState& state, double first, double second);

// Scrolling
/// By grid divisions.
bool ScrollDivisions(GraphState& state, int count);
/// To a position of `GetTimeScrollInfo`.
bool ScrollToPosition(GraphState& state, int position);

/// Gives the slot the next or previous curve that is drawn.
bool CycleAxisSlot(GraphState& state, int screen, int slot, bool forward);
bool SetAxisSlot(GraphState& state, int screen, int slot, int channelNumber);
/// The next redraw gives the screen's axis slots to the first channels that it shows.
void BuildVisibleAxes(GraphState& state, int screen);
