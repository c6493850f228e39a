#pragma once

// Dividing a trend's surface into bands and screens. GUI thread.

#include "features/trend/paint/state/graph_state.h"

/// Measures the painter's device, makes the fonts for it, selects the label font and lays the area out.
void PrepareDrawingSurface(GraphState& state, QPainter& painter, const Rect& area, GraphTarget target);
void ComputeScreenLayout(GraphState& state);

/// Where the controls of a value axis go, once the charts are configured. Slots count from the outermost, and the
/// chart shows `layout.axesShown` of them.
Rect GetAxisSpinRect(const GraphState& state, int screen, int slot);
Rect GetAxisButtonRect(const GraphState& state, int screen, int slot);

struct TimeScrollInfo {
    int maximum = 0; ///< the last position of the range, which includes the page
    int page = 1;
    int position = 0;
    double unit = 1;  ///< x units to a position: `timeStep`, or more for a very long range
    AxisRange limits; ///< the full range, widened to hold the visible one
};
TimeScrollInfo GetTimeScrollInfo(const GraphState& state);
