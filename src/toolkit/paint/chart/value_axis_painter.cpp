#include "toolkit/paint/chart/axis_painters.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/primitives.h"

#include <algorithm>

namespace {

constexpr std::size_t MaxGridRows = 199;
constexpr double NarrowestDivision = 3;
constexpr double DecimalAlignedBelow = 0.01;
constexpr int ExponentGap = 5;
constexpr int UnitCharacters = 4;

class ValueAxisPainter {
public:
    ValueAxisPainter(QPainter& painter, XCross& chart, const XCrossMarker& curve, int axisX)
        : m_painter(painter), m_chart(chart), m_layout(chart.layout), m_curve(curve), m_axisX(axisX),
          m_pixelsPerDivision(double(m_layout.plotHeight) / std::max(curve.divisions, 1))
    {
    }

    void Draw(bool givesGrid)
    {
        if (m_pixelsPerDivision <= NarrowestDivision)
            return;
        m_painter.setPen(ToQColor(m_chart.PrintColor(m_curve.color)));
        const int interval =
            std::max({TruncateToInt(std::ceil(m_layout.title.height / m_pixelsPerDivision)), m_curve.labelEvery, 1});
        for (int division = 0; division <= m_curve.divisions; ++division) {
            const int y = YOf(division);
            if (givesGrid && division > 0 && m_layout.yGridPositions.size() < MaxGridRows)
                m_layout.yGridPositions.push_back(y);
            DrawTick(y, m_layout.label.width / 2);
            if (m_curve.IsLogarithmic() && division < m_curve.divisions)
                DrawMinorTicks(division);
            if (division % interval == 0 && HasRoomForLabel(y))
                DrawLabel(y, m_curve.firstLabel + division * m_curve.labelStep);
        }
        DrawHeading();
        DrawName();
    }

private:
    int YOf(double division) const
    {
        return TruncateToInt(std::ceil(m_layout.plotBottom - division * m_pixelsPerDivision - Tolerance));
    }

    void DrawTick(int y, int length) { DrawLine(m_painter, m_axisX - length, y, m_axisX, y); }

    void DrawMinorTicks(int division)
    {
        for (int factor = 2; factor < 10; ++factor)
            DrawTick(YOf(division + std::log10(factor)), std::max(m_layout.label.width / 3, 1));
    }

    /// The exponent takes the place of the topmost label.
    bool HasRoomForLabel(int y) const
    {
        return m_curve.exponent == 0 || y > m_chart.outerRect.top + m_layout.title.height ||
               m_chart.flags.Has(ChartFlag::LabelsToTop);
    }

    void DrawLabel(int y, double value)
    {
        const QString label = Format("%.*f", m_curve.decimals, SnapToZero(value));
        const int raise = m_curve.IsLogarithmic() ? m_layout.title.height / 2 : 0;
        const int top = y - m_layout.label.height / 2;
        const int right = m_axisX - m_layout.label.width * 2 / 3;
        const int left = m_curve.labelStep < DecimalAlignedBelow
                             ? GetDecimalAlignedX(m_painter, right - m_layout.maxDecimals * m_layout.label.width, label)
                             : right - GetTextWidth(m_painter, label);
        TextOutString(m_painter, left, top - raise, label);
        if (m_curve.IsLogarithmic())
            TextOutRightAligned(m_painter, left, top, "10");
    }

    void DrawHeading()
    {
        const int top = m_chart.outerRect.top;
        const int above = top - m_layout.title.height;
        const bool withUnit = m_chart.flags.Has(ChartFlag::UnitTexts);
        if (m_curve.exponent != 0) {
            const int y = m_chart.flags.Has(ChartFlag::LabelsToTop) ? above : top;
            TextOutRightAligned(m_painter, m_axisX - ExponentGap, y, Format(" E%+d", m_curve.exponent));
            if (withUnit)
                TextOutString(m_painter, m_axisX, y, m_curve.unitText);
        } else if (withUnit) {
            const int width =
                std::min(GetTextWidth(m_painter, m_curve.unitText), UnitCharacters * m_layout.title.width);
            TextOutString(m_painter, m_axisX - width, above, m_curve.unitText);
        }
    }

    void DrawName()
    {
        const PainterState state(m_painter);
        const int left = m_axisX - m_layout.axisColumnWidth + m_layout.label.width / 2;
        const Rect strip{left, m_layout.plotRect.top, left + m_layout.title.height, m_layout.plotBottom};
        m_painter.setClipRect(strip.ToQRect(), Qt::IntersectClip);
        m_painter.setFont(m_chart.titleFont);
        const bool shortened = !m_curve.shortName.isEmpty() && GetTextWidth(m_painter, m_curve.name) > strip.Height();
        TextOutRotated(m_painter, left, strip.bottom, 90, shortened ? m_curve.shortName : m_curve.name);
    }

    QPainter& m_painter;
    const XCross& m_chart;
    ChartLayout& m_layout;
    const XCrossMarker& m_curve;
    const int m_axisX;
    const double m_pixelsPerDivision;
};

void DrawLegend(QPainter& painter, const XCross& chart)
{
    const Rect& outer = chart.outerRect;
    const int line = chart.layout.label.height;
    int entry = 0;
    for (const XCrossMarker& curve : chart.curves) {
        if (!curve.drawn)
            continue;
        const int row = entry++ - chart.stacked.firstLegendEntry;
        if (row >= chart.stacked.legendLines)
            break;
        if (row < 0)
            continue;
        const int top = outer.top + row * line;
        painter.setPen(ToQColor(chart.PrintColor(curve.color)));
        TextOutClipped(painter, {outer.left, top, outer.left + chart.layout.axisColumnWidth, top + line}, curve.name);
    }
}

} // namespace

void DrawValueAxes(QPainter& painter, XCross& chart)
{
    ChartLayout& layout = chart.layout;
    layout.yGridPositions.clear();
    if (chart.stacked.enabled) {
        DrawLegend(painter, chart);
        return;
    }
    for (int axis = 0; axis < layout.axesShown && axis < std::ssize(chart.axisSlots) && chart.axisSlots[axis]; ++axis) {
        const int axisX = layout.plotRect.left - (layout.axesShown - 1 - axis) * layout.axisColumnWidth +
                          (axis == 0 ? chart.firstAxisOffset : 0);
        ValueAxisPainter(painter, chart, *chart.axisSlots[axis], axisX).Draw(axis == layout.axesShown - 1);
    }
}
