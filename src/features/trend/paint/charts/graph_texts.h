#pragma once

// The texts around the charts of a trend. GUI thread.

#include <QString>

#include <optional>

class QPainter;
struct Channel;
struct GraphState;

/// `full` for a value axis, else for the legend of a digital screen.
QString FormatAxisDescription(const GraphState& state, const Channel& channel, bool full);
/// Leaves out where the values come from, if the tag or the comment tells what they are.
QString FormatShortAxisDescription(const GraphState& state, const Channel& channel);
/// Under the x axis of an XY display, with the channel's comment or its tag.
QString FormatXAxisDescription(const Channel& channel, bool withTag);

void DrawInfoBar(const GraphState& state, QPainter& painter);
/// Says at the top of the charts that some of the recorded data fail their check.
void DrawAlteredMark(const GraphState& state, QPainter& painter);

/// The file names of a comparison, in the cursor read-out band and out of the way of the cursors that are on. It is
/// not part of a window's picture: the window draws it with its cursors. `readoutRight` is where their text ends.
void DrawCompareLegend(const GraphState& state, QPainter& painter, std::optional<int> readoutRight = std::nullopt);
