#include "features/trend/paint/interaction/cursor_painting.h"

#include "common/format.h"
#include "common/numbers/value_format.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/charts/graph_texts.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/text_drawing.h"

#include <QPainter>

#include <algorithm>
#include <cmath>

namespace {

constexpr int ValueWidth = 11;
constexpr int DifferenceDecimals = 4;
constexpr int MiddleGreyPercent = 50;
constexpr int LineShade = 5; ///< sets a cursor's line apart from a curve of its colour
constexpr int ReadoutIndent = 17;
constexpr int UnitColumn = 40;
constexpr int DifferenceColumn = 50;

Color CursorColor(const GraphState& state, int cursor)
{
    const auto settings = Settings();
    return state.MainChart().PrintColor(cursor == 0 ? settings->display.cursorColor1 : settings->display.cursorColor2);
}

QPen CursorPen(const GraphState& state, int cursor)
{
    const int shade = Settings()->display.backgroundPercent < MiddleGreyPercent ? -LineShade : LineShade;
    const double width = std::max(1.0, state.look.lineWidth * state.layout.printScale);
    return {ToQColor(AdjustColor(CursorColor(state, cursor), shade, shade, shade)), width, Qt::DashLine};
}

/// Where the cursor meets its curve; nothing without a valid value on a value axis.
std::optional<QPoint> CrossingPoint(const GraphState& state, const GraphScreen& screen, const GraphCursor& cursor)
{
    const XCrossMarker* curve = FindAxisNode(screen.chart, cursor.channel);
    if (!curve || !curve->drawn || screen.IsDigital() || !IsStatusValid(cursor.status))
        return std::nullopt;
    return QPoint(TimeToPixel(state, cursor.time), ValueToPixel(screen, *curve, cursor.value));
}

void DrawCursorLine(const GraphState& state, QPainter& painter, const GraphScreen& screen, int index)
{
    const GraphCursor& cursor = state.cursors[index];
    const Rect& plot = screen.Plot();
    const int x = TimeToPixel(state, cursor.time);
    if (!FindAxisNode(screen.chart, cursor.channel) || x < plot.left || x > plot.right)
        return;
    QPen pen = CursorPen(state, index);
    painter.setPen(pen);
    DrawLine(painter, x, plot.top, x, plot.bottom);
    const int half = state.layout.charHeight / 2;
    if (state.IsPrinting())
        TextOutString(painter, x + half / 2, plot.top, QString::number(index + 1));

    const std::optional<QPoint> crossing = CrossingPoint(state, screen, cursor);
    if (!crossing || crossing->y() < plot.top || crossing->y() > plot.bottom)
        return;
    const int left = std::max(x - half, plot.left);
    const int right = std::min(x + half, plot.right);
    pen.setStyle(Qt::SolidLine);
    painter.setPen(pen);
    DrawLine(painter, left, crossing->y(), right, crossing->y());
    DrawRectOutline(painter, left, crossing->y() - half, right, crossing->y() + half);
}

void DrawLineBetweenCursors(const GraphState& state, QPainter& painter)
{
    const GraphScreen& screen = state.screens.front();
    const std::optional<QPoint> first = CrossingPoint(state, screen, state.cursors[0]);
    const std::optional<QPoint> second = CrossingPoint(state, screen, state.cursors[1]);
    if (!first || !second || first->x() == second->x())
        return;
    const double slope = static_cast<double>(second->y() - first->y()) / (second->x() - first->x());
    const auto pointAt = [&](int x) { return QPointF(x, first->y() + slope * (x - first->x())); };
    const PainterState saved(painter);
    painter.setClipRect(ToQRect(screen.Plot()), Qt::IntersectClip);
    painter.setPen(CursorPen(state, 1));
    painter.drawLine(pointAt(screen.Plot().left), pointAt(screen.Plot().right));
}

/// Gives its right end when cursor 2 is on.
std::optional<int> DrawReadout(const GraphState& state, QPainter& painter)
{
    const Rect& band = state.layout.cursorReadoutRect;
    if (band.IsEmpty())
        return std::nullopt;
    const CharCell cell = GetCharCellSize(painter);
    const int left = band.left + (state.IsPrinting() ? 2 * cell.width : ReadoutIndent);
    int readoutRight = left;
    for (const int index : {0, 1}) {
        const Channel* channel = state.project.channels.Find(state.cursors[index].channel);
        if (!state.cursors[index].on || !channel)
            continue;
        const QString line = FormatCursorReadout(state, index);
        const int y = band.top + index * cell.height;
        const int unitX = left + std::min(GetTextWidth(painter, line) + cell.width, UnitColumn * cell.width);
        painter.setPen(ToQColor(CursorColor(state, index)));
        TextOutString(painter, left, y, line);
        TextOutString(painter, unitX, y, channel->settings.unit);
        readoutRight = std::max(readoutRight, unitX + GetTextWidth(painter, channel->settings.unit) + cell.width);
    }
    if (!state.cursors[1].on)
        return std::nullopt;
    const bool dark = !state.IsPrinting() && Settings()->display.backgroundPercent <= MiddleGreyPercent;
    painter.setPen(dark ? Qt::white : Qt::black);
    const QStringList difference = FormatCursorDifference(state);
    int width = 0;
    for (const QString& line : difference)
        width = std::max(width, GetTextWidth(painter, line) + cell.width);
    // In its column, or further left in a narrow window.
    const int x = std::max(std::min(left + DifferenceColumn * cell.width, band.right - width), readoutRight);
    for (int y = band.top; const QString& line : difference) {
        TextOutString(painter, x, y, line);
        y += cell.height;
    }
    return x + width;
}

} // namespace

QString FormatCursorReadout(const GraphState& state, int index)
{
    const GraphCursor& cursor = state.cursors.at(index);
    const Channel* channel = state.project.channels.Find(cursor.channel);
    if (!channel)
        return {};
    const bool relative = state.displayType == DisplayType::RelativeTime;
    const QString time = state.displayType == DisplayType::RelativeHours
                             ? Format("%1.4gh", (cursor.time - state.startTime) / SecondsPerHour)
                             : ProjectTimeToText(state.project, cursor.time, relative, state.startTime);
    return Format("C%d: %03d %s %s", index + 1, cursor.channel, time,
                  FormatValueOrStatusString(cursor.value, cursor.status, ValueWidth, channel->settings.decimals,
                                            GetFormatFlags(*channel)));
}

QStringList FormatCursorDifference(const GraphState& state)
{
    const auto& [first, second] = state.cursors;
    if (!first.on || !second.on)
        return {};
    const double seconds = std::abs(second.time - first.time);
    const QString time = state.displayType == DisplayType::RelativeHours
                             ? Format("%1.3gh", seconds / SecondsPerHour)
                             : ProjectTimeToText(state.project, seconds, true, 0);
    const bool valid = IsStatusValid(first.status) && IsStatusValid(second.status);
    const double difference = static_cast<double>(second.value) - first.value;
    const QString value =
        valid ? FormatMeasurementValueString(difference, ValueWidth, DifferenceDecimals).trimmed() : QString("***");
    return {"C2 - C1: " + value, (second.time < first.time ? "-" : "") + time};
}

void PaintCursors(const GraphState& state, QPainter& painter)
{
    if (!state.HasTimeAxis())
        return;
    const PainterState saved(painter);
    painter.setFont(state.layout.labelFont);
    for (const GraphScreen& screen : state.ShownScreens()) {
        for (const int index : {0, 1}) {
            if (state.cursors[index].on)
                DrawCursorLine(state, painter, screen, index);
        }
    }
    if (state.Has(GraphDisplayFlag::CursorLine) && state.cursors[0].on && state.cursors[1].on)
        DrawLineBetweenCursors(state, painter);
    const std::optional<int> differenceX = DrawReadout(state, painter);
    if (state.compareMode)
        DrawCompareLegend(state, painter, differenceX);
}
