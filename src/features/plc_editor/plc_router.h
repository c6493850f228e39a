#pragma once

#include "drivers/w750/program/plc_program.h"

#include <vector>

/// The way of one wire.
struct PLCELineInfo {
    int connection = 0; ///< its index in the module
    Point start;        ///< at the output
    Point end;          ///< at the input
    /// From corner to corner, so that the right end of a rectangle may lie left of its left.
    std::vector<Rect> segments;
};

/// Finds every wire a way around the items that runs along no other wire, except one from the same output. The first
/// come first; a wire for which no way is left goes straight. Detours move up and down by `rowHeight`. A wire to a pin
/// that its item lacks is left out.
std::vector<PLCELineInfo> RouteConnections(const PLCModule& module, int rowHeight);
