#pragma once

// What a trend draws over its picture: the cursors and their read-out. GUI thread.

#include <QStringList>

class QPainter;
struct GraphState;

/// "C1: 003", the time and the value, without the unit.
QString FormatCursorReadout(const GraphState& state, int cursor);
/// Cursor 2 less cursor 1: a line for the value and one for the time. Empty unless both are on.
QStringList FormatCursorDifference(const GraphState& state);

/// Onto a window, an export or a page, by the state's present layout. Also draws the legend of a comparison.
void PaintCursors(const GraphState& state, QPainter& painter);
