#include "toolkit/paint/chart/x_cross.h"

#include "common/log/log.h"
#include "common/numbers/numeric.h"
#include "toolkit/paint/chart/axis_painters.h"
#include "toolkit/paint/hls_color.h"
#include "toolkit/paint/primitives.h"

#include <algorithm>
#include <atomic>

XCrossMarker& XCross::AddMarker(const XCrossMarker& curve)
{
    XCrossMarker& added = curves.emplace_back(curve);
    added.listIndex = static_cast<int>(curves.size()) - 1;
    if (!added.options.Has(CurveOption::NoAxis)) {
        if (const auto free = std::ranges::find(axisSlots, nullptr); free != axisSlots.end())
            *free = &added;
    }
    return added;
}

void XCross::ResetMarkerSlots(bool removeCurves)
{
    const int count = std::clamp(slotCount, 1, MaxSlots);
    if (removeCurves || (!axisSlots.empty() && std::ssize(axisSlots) != count))
        RemoveAllMarkers();
    axisSlots.resize(count);
    clip.reset();
}

void XCross::RemoveAllMarkers()
{
    curves.clear();
    std::ranges::fill(axisSlots, nullptr);
}

Color XCross::PrintColor(Color color) const
{
    if (!printing)
        return color;
    return monochrome ? Rgb(0, 0, 0) : ShadeOnWhite(color);
}

void XCross::Draw(QPainter& painter, Flags<ChartPart> parts)
{
    try {
        const PainterState state(painter);
        painter.setFont(labelFont);
        if (!std::exchange(layoutValid, false))
            CalcLayout(painter, parts);
        DrawAxisLines(painter);
        if (parts.HasAny({ChartPart::Everything, ChartPart::XAxis}) && HasOwnXAxis()) {
            CalcXScale();
            DrawXAxis(painter, *this, !parts.Has(ChartPart::KeepBackground));
        }
        if (parts.HasAny({ChartPart::Everything, ChartPart::ValueAxes})) {
            DescribeShownCurves();
            DrawValueAxes(painter, *this);
        }
        if (parts.Has(ChartPart::Everything))
            DrawMarkers(painter);
        if (!parts.Has(ChartPart::NoGrid))
            DrawGrid(painter);
    } catch (const std::exception&) {
        // Every repaint would fail alike and flood the log.
        static std::atomic_flag logged;
        if (!logged.test_and_set())
            WriteLogLine("XCross::Draw");
    }
}

void XCross::DescribeShownCurves()
{
    if (!describe)
        return;
    for (XCrossMarker* curve : axisSlots) {
        if (curve)
            describe(*curve);
    }
    for (XCrossMarker& curve : curves) {
        if (stacked.enabled && curve.drawn)
            describe(curve);
    }
}

void XCross::DrawAxisLines(QPainter& painter)
{
    layout.axisXPositions.clear();
    const Rect& plot = layout.plotRect;
    if (stacked.enabled && master) {
        painter.setPen(ToQColor(PrintColor(axisColor)));
        DrawLine(painter, master->layout.plotLeft, plot.top, master->layout.plotLeft, plot.bottom);
        return;
    }
    for (int axis = 0; axis < layout.axesShown && axis < std::ssize(axisSlots); ++axis) {
        const int position = layout.plotLeft - (layout.axesShown - 1 - axis) * layout.axisColumnWidth;
        layout.axisXPositions.push_back(position);
        if (const XCrossMarker* curve = axisSlots[axis]) {
            painter.setPen(ToQColor(PrintColor(curve->color)));
            DrawLine(painter, position, plot.top, position, plot.bottom);
        }
    }
}

void XCross::DrawMarkers(QPainter& painter) const
{
    constexpr int Gap = 2;
    painter.setPen(ToQColor(PrintColor(axisColor)));
    const Rect& plot = layout.plotRect;
    for (int index = 0; index < std::ssize(markers); ++index) {
        const double position = markers[index].position;
        if (position < x.minimum || position > x.maximum)
            continue;
        const int pixel = TruncateToInt(XToPixel(position));
        DrawLine(painter, pixel, plot.top, pixel, plot.bottom);
        if (index > 0)
            TextOutRightAligned(painter, pixel - Gap, plot.top, QString::number(index));
        if (index + 1 < std::ssize(markers))
            TextOutString(painter, pixel + Gap, plot.top, QString::number(index + 1));
    }
}

void XCross::DrawGrid(QPainter& painter, std::optional<int> lastDivisions) const
{
    if (stacked.enabled || axisSlots.empty() || !axisSlots.front())
        return;
    const PainterState state(painter);
    painter.setPen(monochrome ? QPen(Qt::black, 1, Qt::DotLine) : QPen(ToQColor(gridColor)));
    const Rect& plot = layout.plotRect;

    std::span<const int> columns = layout.xGridPositions;
    int left = plot.left;
    if (lastDivisions && *lastDivisions >= 0 && *lastDivisions < std::ssize(columns)) {
        left = columns[columns.size() - *lastDivisions - 1] + 1;
        columns = columns.last(*lastDivisions);
    }
    if (flags.Has(ChartFlag::VerticalGrid)) {
        for (const int column : columns) {
            if (column > plot.left)
                DrawLine(painter, column, plot.top, column, plot.bottom);
        }
    }
    if (flags.Has(ChartFlag::HorizontalGrid)) {
        for (const int row : layout.yGridPositions)
            DrawLine(painter, left, row, plot.right, row);
    }
}

void XCross::ScrollDivisions(QPainter& painter, int count)
{
    x.minimum += count * xScale.step;
    x.maximum += count * xScale.step;
    x.scaleFlagsOnce |= AxisScaleFlag::KeepEnd | AxisScaleFlag::ExactStep;
    layoutValid = true;
    Draw(painter, {ChartPart::XAxis, ChartPart::NoGrid});
    DrawGrid(painter, count);
}

void XCross::ToggleGrid()
{
    flags.Assign({ChartFlag::VerticalGrid, ChartFlag::HorizontalGrid}, !flags.Has(ChartFlag::VerticalGrid));
}
