#pragma once

// Setting up the charts of a trend's screens. It reads no data. GUI thread.

class QPainter;
struct GraphState;

/// Gives every shown screen its x range, curves and axes, by `updateFlags`, and draws the empty coordinate systems.
/// Needs `PrepareDrawingSurface`. Descriptions, colours, selections, axis counts and the grid are taken anew each time.
void ConfigureScreenCharts(GraphState& state, QPainter& painter);

/// Every value axis goes back to its channel's display range.
void ResetValueAxes(GraphState& state);
