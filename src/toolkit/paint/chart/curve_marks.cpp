#include "toolkit/paint/chart/curve_marks.h"

#include "common/numbers/value_format.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/primitives.h"

#include <algorithm>

namespace {

constexpr int ValueWidth = 15;
constexpr int UprightGap = 3;

bool IsUpright(NotePlacement placement)
{
    return placement == NotePlacement::Upwards || placement == NotePlacement::Downwards;
}

/// It has room for one line.
QString UprightText(const CurveNote& note)
{
    return QString(note.text).replace(u'\n', u' ');
}

void DrawSymbolShape(QPainter& painter, Point at, const TrendCurveState& curve, int symbolSize)
{
    const auto [x, y] = at;
    const int inner = symbolSize / 32;
    const int outer = symbolSize / 24;
    const QColor color = ToQColor(curve.symbolColor);
    switch (curve.symbol) {
    case CurveSymbol::None:
        break;
    case CurveSymbol::Cross:
        DrawLine(painter, x - inner, y - inner, x + outer, y + outer);
        DrawLine(painter, x - inner, y + inner, x + outer, y - outer);
        break;
    case CurveSymbol::FilledSquare:
        painter.fillRect(x - inner, y - inner, 2 * inner, 2 * inner, color);
        break;
    case CurveSymbol::Square:
        DrawRectOutline(painter, x - inner, y - inner, x + inner - 1, y + inner - 1);
        break;
    case CurveSymbol::Triangle:
        DrawLine(painter, x, y - inner, x - outer, y + outer);
        DrawLine(painter, x - outer, y + outer, x + outer, y + outer);
        DrawLine(painter, x + outer, y + outer, x, y - outer);
        break;
    case CurveSymbol::Text:
        if (curve.symbolText.isEmpty())
            break;
        TextOutString(painter, x, y, curve.symbolText);
        [[fallthrough]];
    case CurveSymbol::Dot:
        painter.setBrush(color);
        painter.drawEllipse(QPoint(x, y), outer, outer);
        break;
    }
}

Point NoteCorner(const Rect& plot, NotePlacement placement, Point at, int width, int height)
{
    const int centered = std::max(at.x - width / 2, plot.left);
    switch (placement) {
    case NotePlacement::AboveLeft:
        return {at.x - width, at.y - height};
    case NotePlacement::BelowRight:
        return {at.x + 2, at.y + 1};
    case NotePlacement::AboveRight:
        return {at.x + 2, at.y - height};
    case NotePlacement::Above:
        return {centered, at.y - height};
    case NotePlacement::Below:
        return {centered, at.y + 1};
    case NotePlacement::PlotTop:
        return {centered, plot.top};
    case NotePlacement::PlotBottom:
        return {centered, plot.bottom - height};
    default:
        return {at.x - width, at.y + 1};
    }
}

} // namespace

void ResetCurveNoteFlags(std::span<TrendCurveState* const> curves)
{
    for (TrendCurveState* curve : curves) {
        if (!curve)
            continue;
        for (CurveNote& note : curve->notes)
            note.drawnInChart.reset();
    }
}

void DrawCurveSymbol(QPainter& painter, Point at, const TrendCurveState& curve, int symbolSize, float value,
                     bool writeValue)
{
    const PainterState state(painter);
    painter.setPen(ToQColor(curve.symbolColor));
    DrawSymbolShape(painter, at, curve, symbolSize);
    if (!writeValue || curve.symbol == CurveSymbol::None)
        return;
    int left = at.x + GetCharCellSize(painter).width / 2;
    if (curve.symbol == CurveSymbol::Text)
        left += GetTextWidth(painter, curve.symbolText);
    const QString number =
        FormatMeasurementValueString(value, ValueWidth, curve.decimals, curve.valueFormat | ValueFormat::LeftAligned);
    TextOutString(painter, left, at.y, number + curve.unitText);
}

Rect PlaceCurveNote(const QPainter& painter, const XCross& chart, const CurveNote& note, Point at, int lineHeight)
{
    if (IsUpright(note.placement)) {
        const int width = GetTextWidth(painter, UprightText(note));
        const int left = at.x - lineHeight / 2;
        const int top = note.placement == NotePlacement::Upwards ? at.y - UprightGap - width : at.y + UprightGap;
        return {left, top, left + lineHeight, top + width};
    }
    const Rect& plot = chart.layout.plotRect;
    const QStringList lines = note.text.split(u'\n');
    const int height = lines.size() > 1 ? painter.fontMetrics().size(0, note.text).height() : lineHeight;
    int width = 0;
    for (const QString& line : lines)
        width = std::max(width, GetTextWidth(painter, line));
    const Point corner = NoteCorner(plot, note.placement, at, width, height);
    const int right = std::min(corner.x + width, plot.right);
    const int wrapped = right - corner.x < width ? lineHeight : 0;
    return {corner.x, corner.y, right, corner.y + height + wrapped};
}

void DrawCurveNote(QPainter& painter, const XCross& chart, const CurveNote& note, Point at, int lineHeight,
                   Color dotColor)
{
    const PainterState state(painter);
    painter.setFont(IsUpright(note.placement) ? chart.noteFont : chart.labelFont);
    const Rect box = PlaceCurveNote(painter, chart, note, at, lineHeight);
    painter.setPen(ToQColor(dotColor));
    painter.setBrush(ToQColor(dotColor));
    painter.drawEllipse(QPoint(at.x, at.y), lineHeight / 4, lineHeight / 4);

    painter.setPen(ToQColor(note.color));
    if (note.placement == NotePlacement::PlotTop)
        DrawLine(painter, at.x, box.bottom, at.x, at.y);
    else if (note.placement == NotePlacement::PlotBottom)
        DrawLine(painter, at.x, box.top, at.x, at.y);

    if (note.placement == NotePlacement::Upwards)
        TextOutRotated(painter, box.left, box.bottom, 90, UprightText(note));
    else if (note.placement == NotePlacement::Downwards)
        TextOutRotated(painter, box.right, box.top, 270, UprightText(note));
    else
        painter.drawText(box.ToQRect().adjusted(0, 0, 1, 0), Qt::TextWordWrap, note.text);
}
