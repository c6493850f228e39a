#pragma once

// Between clock times, axis values and pixels, and which screen shows which channel. GUI thread.

#include "common/time/calendar.h"
#include "engine/project/windows/graph_kinds.h"

struct Channel;
struct GraphScreen;
struct GraphState;
struct TrendChannelDisplayInfo;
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
/// The column of a clock time, bounded like the next.
int TimeToPixel(const GraphState& state, TimeValue time);
/// The row of a value on a curve's axis; bounded, so that it may lie outside the plot but not far.
int ValueToPixel(const GraphScreen& screen, const XCrossMarker& curve, double value);

AxisRange VisibleRange(const GraphState& state);
/// The same as clock times.
TimeRange VisibleTimes(const GraphState& state);
/// For all screens. With `xAutoScale` the next redraw rounds it.
void SetVisibleRange(GraphState& state, AxisRange range);
/// The next redraw computes the visible and the full range, from the section.
void ClearXRanges(GraphState& state);

/// The chart's curve of a channel; null when it has none.
XCrossMarker* FindAxisNode(XCross& chart, int channelNumber);
const XCrossMarker* FindAxisNode(const XCross& chart, int channelNumber);

TrendChannelDisplayInfo ChannelStyle(const GraphState& state, const Channel& channel);

/// By the channel's display flags. In a project without graphic output, every channel suits an analog screen.
bool SuitsScreen(const GraphState& state, const Channel& channel, ScreenKind kind);
/// Whether the channel suits the screen's kind and is selected for it.
bool ScreenShowsChannel(const GraphState& state, const Channel& channel, int screen);
