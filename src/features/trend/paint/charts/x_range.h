#pragma once

struct GraphState;

/// Sets up the x axis of screen 0 for the display type, and computes the visible and the full range where they are
/// unset. An online axis is moved on to hold the newest scan.
void ConfigureXAxis(GraphState& state);

/// Whether the x axis moves on as time passes.
bool FollowsNewScans(const GraphState& state);
/// How many divisions the x axis must move to hold a value; 0 when it does.
double DivisionsToReach(const GraphState& state, double value);
