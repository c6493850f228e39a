#pragma once

// Mirrors and turns images held row by row. Any thread. A grid with fewer bytes than its shape says is left alone.
// Pass a typed array as std::as_writable_bytes(std::span(pixels)).

#include <cstddef>
#include <span>

/// Any other stored number changes nothing.
enum class GridFlip : int {
    None = 0,
    LeftRight = 1,
    TopBottom = 2,
    HalfTurn = 3,
};

void FlipGrid(std::span<std::byte> grid, int width, int height, int elementSize, GridFlip mode);
/// Afterwards the grid has `width` rows of `height` elements.
void RotateGrid90(std::span<std::byte> grid, int width, int height, int elementSize, bool clockwise);
