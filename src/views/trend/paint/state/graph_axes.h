#pragma once

// Between clock times, axis values and pixels, and which screen shows which channel. GUI thread.

#include "common/time/time_value.h"
#include "views/trend/paint/state/graph_kinds.h"

struct Channel;
struct GraphScreen;
struct GraphState;
struct XCrossMarker;
class XCross;

/// Where relative axes begin: at the start of the data shown, or online at that of the measurement or its file.
TimeValue AxisOrigin(const GraphState& state);

double TimeToAxis(const GraphState& state, TimeValue time, TimeValue origin);
TimeValue AxisToTime(const GraphState& state, double value, TimeValue origin);
/// From `AxisOrigin`.
double TimeToAxis(const GraphState& state, TimeValue time);
TimeValue AxisToTime(const GraphState& state, double value);
/// 3600 for relative hours, else 1.
double SecondsPerAxisUnit(const GraphState& state);

/// Pixels count from the left edge of the picture, not of the plot.
double PixelToAxis(const GraphState& state, double x);
double AxisToPixel(const GraphState& state, double value);
/// The row of a value on a curve's axis; bounded, so that it may lie outside the plot but not far.
int ValueToPixel(const GraphScreen& screen, const XCrossMarker& curve, double value);

AxisRange VisibleRange(const GraphState& state);
/// For all screens. With `xAutoScale` the next redraw rounds it.
void SetVisibleRange(GraphState& state, AxisRange range);
/// The next redraw computes the visible and the full range, from the section.
void ClearXRanges(GraphState& state);

/// The chart's curve of a channel; null when it has none.
XCrossMarker* FindAxisNode(XCross& chart, int channelNumber);
const XCrossMarker* FindAxisNode(const XCross& chart, int channelNumber);

/// Whether the channel suits the screen's kind and is selected for it.
bool ScreenShowsChannel(const GraphState& state, const Channel& channel, int screen);
