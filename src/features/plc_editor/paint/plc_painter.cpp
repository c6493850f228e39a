#include "features/plc_editor/paint/plc_painter.h"

#include "common/format.h"
#include "drivers/w750/program/plc_catalogue.h"
#include "features/plc_editor/plc_geometry.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/paint/text_drawing.h"

namespace {

constexpr int GradientLightening = 20;
constexpr int SelectedWidth = 3;
constexpr int HighlightWidth = 4;

const QFont& PinFont()
{
    static const QFont font = MakeFont("Tahoma", 11);
    return font;
}

QString TitleOf(const PLCItem& item)
{
    if (item.kind == PLC_ITEM_COMMENT)
        return item.comment;
    if (item.kind != PLC_ITEM_FUNCTION)
        return item.operand;
    const PLCFunction* function = FindPLCFunction(item.functionType);
    return function ? QString::fromLatin1(function->name) : Format("? (%d)", item.functionType);
}

/// Draws the pins of one side, with their labels inside the block.
void DrawPins(QPainter& painter, const PLCItem& item, PLCItemConnection::Side side, const char* labels)
{
    const bool isOutput = side == PLCItemConnection::Output;
    const QStringList names = QString::fromLatin1(labels).split(u';');
    const CharCell cell = GetCharCellSize(painter);
    for (int pin = 0; const std::optional<Point> end = PinPoint(item, side, pin); ++pin) {
        const int edge = isOutput ? item.rect.right : item.rect.left;
        DrawLine(painter, std::min(edge, end->x), end->y, std::max(edge, end->x), end->y);
        const QString name = names.value(pin);
        const int x = isOutput ? edge - cell.width / 2 - GetTextWidth(painter, name) : edge + cell.width / 2;
        TextOutString(painter, x, end->y - cell.height / 2, name);
    }
}

void DrawStepNumber(QPainter& painter, const PLCItem& item)
{
    const CharCell cell = GetCharCellSize(painter);
    const QString step = QString::number(item.step);
    painter.setPen(Qt::red);
    TextOutString(painter, item.rect.right - GetTextWidth(painter, step) - cell.width / 2,
                  item.rect.bottom - cell.height, step);
    painter.setPen(Qt::black);
}

void DrawBlock(QPainter& painter, const PLCItem& item, const QPen& outline)
{
    const Color light = AdjustColor(item.color, GradientLightening, GradientLightening, GradientLightening);
    FillGradientRect(painter, item.rect, light, item.color, Qt::Vertical);
    painter.setPen(outline);
    painter.drawRect(item.rect.ToQRect().adjusted(0, 0, -1, -1));
    painter.setPen(Qt::black);
    painter.setFont(PinFont());
    const PLCFunction* function = item.kind == PLC_ITEM_FUNCTION ? FindPLCFunction(item.functionType) : nullptr;
    DrawPins(painter, item, PLCItemConnection::Input, function ? function->inputLabels : "");
    DrawPins(painter, item, PLCItemConnection::Output, function ? function->outputLabels : "");
    if (item.kind == PLC_ITEM_FUNCTION)
        DrawStepNumber(painter, item);
    painter.setFont(PLCFont());
    const QString title = TitleOf(item);
    TextOutString(painter, item.rect.left + (item.rect.Width() - GetTextWidth(painter, title)) / 2,
                  item.rect.top + PLCLayout::PinMargin - GetTextHeight(painter) / 2, title);
}

void DrawComment(QPainter& painter, const PLCItem& item, const QPen& outline, bool isMarked)
{
    if (isMarked) {
        painter.setPen(outline);
        painter.drawRect(item.rect.ToQRect().adjusted(0, 0, -1, -1));
    }
    painter.setPen(Qt::black);
    TextOutString(painter, item.rect.left, item.rect.top, item.comment);
}

} // namespace

const QFont& PLCFont()
{
    return DialogFont();
}

void DrawPLCModule(QPainter& painter, const PLCEditor& editor, const Rect& visible)
{
    const PainterState state(painter);
    painter.setBrush(Qt::NoBrush);
    painter.setFont(PLCFont());
    const std::vector<PLCItem>& items = editor.Module().items;
    for (int index = 0; index < std::ssize(items); ++index) {
        const PLCItem& item = items[static_cast<std::size_t>(index)];
        if (!Intersect(GetObstacleRect(item.rect).Inflated(HighlightWidth, HighlightWidth), visible))
            continue;
        const bool isFound = !editor.searchText.isEmpty() && TitleOf(item).toUpper().contains(editor.searchText);
        const QPen outline = isFound                    ? QPen(Qt::red, HighlightWidth)
                             : editor.IsSelected(index) ? QPen(Qt::black, SelectedWidth)
                                                        : QPen(ToQColor(item.color));
        if (item.kind == PLC_ITEM_COMMENT)
            DrawComment(painter, item, outline, isFound);
        else
            DrawBlock(painter, item, outline);
    }
    for (const PLCELineInfo& line : editor.Routes()) {
        const bool isSelected = editor.Module().connections[static_cast<std::size_t>(line.connection)].selected;
        painter.setPen(QPen(Qt::black, isSelected ? SelectedWidth : 1));
        for (const Rect& piece : line.segments)
            painter.drawLine(piece.left, piece.top, piece.right, piece.bottom);
    }
}
