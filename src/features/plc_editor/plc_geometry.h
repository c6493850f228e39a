#pragma once

#include "drivers/w750/program/plc_program.h"

#include <optional>

// Where the items of a module and their pins are. Any thread.

struct PLCLayout {
    static constexpr int SheetWidth = 2000;
    static constexpr int SheetHeight = 10000;
    static constexpr int PinStub = 10;   ///< the length of a pin
    static constexpr int PinPitch = 30;  ///< between two pins of an item
    static constexpr int PinMargin = 10; ///< above the first one
};

/// The item's rectangle at that place. Pins decide the size, except of a comment.
Rect ComputeItemRect(const PLCItem& item, int x, int y);
/// What wires and other items keep clear of.
Rect GetObstacleRect(const Rect& item);
/// Moves its upper left corner to the nearest point of the grid.
Rect SnapToGrid(const Rect& rect, const PLCProgram& program);
/// Moves what would leave the sheet back to its edge. `before` is where it was, which stays possible.
Rect KeepOnSheet(const Rect& rect, const Rect& before = {});

/// The outer end of a pin; nothing when the item has no such pin.
std::optional<Point> PinPoint(const PLCItem& item, PLCItemConnection::Side side, int pin);

Rect NormalizedRect(const Rect& rect);
/// Whether they share a pixel.
bool Intersect(const Rect& a, const Rect& b);
/// An empty one counts for nothing.
Rect UnitedRect(const Rect& a, const Rect& b);
