#pragma once

// The two measuring cursors of a trend. Each reads its scan from the recorded data, never from the curves. None of it
// paints. A function that gives false has left the cursor where it was. GUI thread.

#include "common/numbers/bit_buffer.h"
#include "common/time/time_value.h"

#include <optional>

struct GraphState;

enum class CursorMove {
    Left,
    JumpLeft,
    JumpRight,
    Right
};

/// Pixels count from the left edge of the picture.
TimeValue PixelToTime(const GraphState& state, double x);

/// The channels that one screen shows, or any, by position.
BitBuffer ShownChannels(const GraphState& state, std::optional<int> screen = std::nullopt);

/// To the first scan at or after the time, else to the last.
bool MoveCursorTo(GraphState& state, int cursor, TimeValue time);
bool MoveCursor(GraphState& state, int cursor, CursorMove move);
bool CenterCursor(GraphState& state, int cursor);

/// Lets the cursor follow that channel. Without a time one that is on stays, and a new one starts in the middle of the
/// plot, cursor 2 at two thirds.
bool SwitchCursorOn(GraphState& state, int cursor, int channelNumber, std::optional<TimeValue> time = std::nullopt);
void PlaceCursorsAtRect(GraphState& state, int left, int right);
void SwitchCursorOff(GraphState& state, int cursor);
void AllCursorsOff(GraphState& state);

/// Reads the scans of the cursors that are on again, after the data may have changed.
void RefreshCursors(GraphState& state);
/// An open reader keeps the project and its files in use. The next move opens a new one.
void CloseCursorReaders(GraphState& state);
/// All but those of cursors that are `computing`.
void CloseIdleCursorReaders(GraphState& state);
/// Formulas may need every scan before a cursor. This works on them for a moment; true when no cursor waits any more.
bool ComputeCursorValues(GraphState& state);

/// The cursor whose line is within reach of a press at that x; cursor 1 when both are.
std::optional<int> FindCursorAt(const GraphState& state, int x);
