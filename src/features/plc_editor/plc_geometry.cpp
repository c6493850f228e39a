#include "features/plc_editor/plc_geometry.h"

#include <algorithm>

namespace {

constexpr int OperandWidth = 70;
constexpr int BlockWidth = 100;

int Snapped(int position, int grid)
{
    return grid * ((grid / 2 + position) / grid);
}

} // namespace

Rect ComputeItemRect(const PLCItem& item, int x, int y)
{
    if (item.kind == PLC_ITEM_COMMENT)
        return {x, y, x + item.rect.Width(), y + item.rect.Height()};
    const int inputs = item.InputCount();
    const int outputs = item.OutputCount();
    const int rows = std::max(std::max(inputs, outputs) - 1, inputs > 0 && outputs > 0 ? 1 : 0);
    const bool isOperand = item.kind == PLC_ITEM_SOURCE || item.kind == PLC_ITEM_DESTINATION;
    return {x, y, x + (isOperand ? OperandWidth : BlockWidth),
            y + rows * PLCLayout::PinPitch + 2 * PLCLayout::PinMargin};
}

Rect GetObstacleRect(const Rect& item)
{
    return item.Inflated(PLCLayout::PinStub, 1);
}

Rect SnapToGrid(const Rect& rect, const PLCProgram& program)
{
    return rect.Translated(Snapped(rect.left, program.gridX) - rect.left, Snapped(rect.top, program.gridY) - rect.top);
}

Rect KeepOnSheet(const Rect& rect, const Rect& before)
{
    const int left =
        std::clamp(rect.left, std::min(0, before.left), std::max(before.left, PLCLayout::SheetWidth - rect.Width()));
    const int top =
        std::clamp(rect.top, std::min(0, before.top), std::max(before.top, PLCLayout::SheetHeight - rect.Height()));
    return rect.Translated(left - rect.left, top - rect.top);
}

std::optional<Point> PinPoint(const PLCItem& item, PLCItemConnection::Side side, int pin)
{
    const bool isOutput = side == PLCItemConnection::Output;
    if (pin < 0 || pin >= (isOutput ? item.OutputCount() : item.InputCount()))
        return std::nullopt;
    return Point{isOutput ? item.rect.right + PLCLayout::PinStub : item.rect.left - PLCLayout::PinStub,
                 item.rect.top + PLCLayout::PinMargin + pin * PLCLayout::PinPitch};
}

Rect NormalizedRect(const Rect& rect)
{
    return {std::min(rect.left, rect.right), std::min(rect.top, rect.bottom), std::max(rect.left, rect.right),
            std::max(rect.top, rect.bottom)};
}

bool Intersect(const Rect& a, const Rect& b)
{
    return std::max(a.left, b.left) < std::min(a.right, b.right) &&
           std::max(a.top, b.top) < std::min(a.bottom, b.bottom);
}

Rect UnitedRect(const Rect& a, const Rect& b)
{
    if (a.IsEmpty() || b.IsEmpty())
        return a.IsEmpty() ? b : a;
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}
