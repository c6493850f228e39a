#pragma once

// What a trend draws besides its curves, once the charts are configured. GUI thread.

#include "common/time/time_value.h"

class QPainter;
struct GraphState;

/// Trip lines, alarm limits and user curves, each screen from its `exposedLeft`. They lie under the curves.
void PaintReferenceLines(const GraphState& state, QPainter& painter);
/// Online: the bands of the dynamic alarm file from that time to the right edge.
void PaintDAFBandsAhead(const GraphState& state, QPainter& painter, TimeValue from);

void PaintAlarmRanges(const GraphState& state, QPainter& painter);
void PaintEventMarks(const GraphState& state, QPainter& painter);
void PaintProfileTime(const GraphState& state, QPainter& painter);
/// The arrow above each plot that shows where a curve is being drawn over an older one.
void PaintNowMarker(const GraphState& state, QPainter& painter, TimeValue time);
