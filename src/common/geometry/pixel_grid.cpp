#include "common/geometry/pixel_grid.h"

#include <algorithm>
#include <vector>

namespace {

/// The part of the buffer that the shape covers; empty when it does not fit.
std::span<std::byte> UsedPart(std::span<std::byte> grid, int width, int height, int elementSize)
{
    if (width <= 0 || height <= 0 || elementSize <= 0)
        return {};
    const std::size_t elements = static_cast<std::size_t>(width) * height;
    return elements <= grid.size() / elementSize ? grid.first(elements * elementSize) : std::span<std::byte>();
}

void ReverseBlocks(std::span<std::byte> bytes, std::size_t blockSize)
{
    std::byte* front = bytes.data();
    for (std::byte* back = front + bytes.size() - blockSize; front < back; front += blockSize, back -= blockSize)
        std::swap_ranges(front, front + blockSize, back);
}

} // namespace

void FlipGrid(std::span<std::byte> grid, int width, int height, int elementSize, GridFlip mode)
{
    grid = UsedPart(grid, width, height, elementSize);
    if (grid.empty())
        return;

    const std::size_t rowSize = grid.size() / height;
    if (mode == GridFlip::LeftRight) {
        for (std::size_t offset = 0; offset < grid.size(); offset += rowSize)
            ReverseBlocks(grid.subspan(offset, rowSize), elementSize);
    } else if (mode == GridFlip::TopBottom) {
        ReverseBlocks(grid, rowSize);
    } else if (mode == GridFlip::HalfTurn) {
        ReverseBlocks(grid, elementSize);
    }
}

void RotateGrid90(std::span<std::byte> grid, int width, int height, int elementSize, bool clockwise)
{
    grid = UsedPart(grid, width, height, elementSize);
    if (grid.empty())
        return;

    const std::vector<std::byte> source(grid.begin(), grid.end());
    const std::byte* element = source.data();
    for (int row = 0; row < height; ++row) {
        for (int column = 0; column < width; ++column, element += elementSize) {
            const std::size_t newRow = clockwise ? column : width - 1 - column;
            const std::size_t newColumn = clockwise ? height - 1 - row : row;
            std::copy_n(element, elementSize, &grid[(newRow * height + newColumn) * elementSize]);
        }
    }
}
