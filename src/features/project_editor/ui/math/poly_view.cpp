#include "features/project_editor/ui/math/poly_view.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "engine/project/model/tables/formula_tables.h"
#include "toolkit/paint/chart/trend_curve_painter.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/qt_geometry.h"

#include <QPainter>

#include <cmath>

namespace {

constexpr Color Foreground = 0xC0C0C0;
constexpr Color PairColour = 0xFFFFFF;
constexpr int CurvePoints = 1000;
constexpr int LowestHeightWithText = 101;

AxisScaleInfo ScaleOver(const std::vector<float>& values)
{
    const auto [lowest, highest] = std::ranges::minmax(values);
    AxisScaleInfo scale{.minimum = lowest, .maximum = lowest == highest ? lowest + 1.0 : highest};
    ComputeAxisScale(scale);
    return scale;
}

void SetUpAxes(XCross& chart, const PolynomialRecord& record)
{
    std::vector<float> xValues;
    std::vector<float> yValues;
    if (record.pairCount == 0) {
        xValues = {record.pairs[0].x, record.pairs[0].y};
        yValues = {record.pairs[1].x, record.pairs[1].y};
    }
    for (const PolynomialPair& pair : std::span(record.pairs).first(record.pairCount)) {
        xValues.push_back(pair.x);
        yValues.push_back(pair.y);
    }
    const AxisScaleInfo x = ScaleOver(xValues);
    const AxisScaleInfo y = ScaleOver(yValues);
    chart.x.mode = {};
    chart.x.minimum = x.minimum;
    chart.x.maximum = x.maximum;
    chart.x.divisions = x.divisions;
    chart.x.minimumSpan = x.step;
    chart.flags = {ChartFlag::VerticalGrid, ChartFlag::HorizontalGrid};
    chart.axisColor = chart.gridColor = Foreground;
    chart.ResetMarkerSlots(true);
    chart.AddMarker({.drawn = true,
                     .name = "Y",
                     .unitText = {},
                     .color = Foreground,
                     .options = {},
                     .axisMinimum = y.minimum,
                     .axisMaximum = y.maximum,
                     .divisions = y.divisions});
}

void DrawCurve(QPainter& painter, XCross& chart, const PolynomialRecord& record)
{
    TrendCurveState curve;
    curve.status = CurveStatus::Valid;
    curve.color = Foreground;
    curve.chartsShown = 1;
    curve.axis = {&chart.curves.front()};
    TrendPaintState state;
    XCross* const charts[] = {&chart};
    TrendCurveState* const curves[] = {&curve};
    TrendCurvePainter trend(painter, charts, state, curves);
    for (int point = 0; point < CurvePoints; ++point) {
        state.xValue = chart.x.minimum + point * (chart.x.maximum - chart.x.minimum) / CurvePoints;
        curve.value = EvaluatePolynomialRecord(record, state.xValue);
        trend.DrawTrendCurves(0, point == 0 ? Flags<CurveFlag>() : CurveFlag::Connect);
    }
}

void DrawPairs(QPainter& painter, const XCross& chart, const PolynomialRecord& record)
{
    constexpr double Size = 5;
    const XCrossMarker& axis = chart.curves.front();
    for (const PolynomialPair& pair : std::span(record.pairs).first(record.pairCount)) {
        const double y = chart.layout.plotBottom - (pair.y - axis.axisMinimum) / axis.unitsPerPixel;
        painter.fillRect(QRectF(chart.XToPixel(pair.x) - Size / 2, y - Size / 2, Size, Size), ToQColor(PairColour));
    }
}

QString Describe(PolynomialRecord record)
{
    QString description;
    if (const std::optional<double> deviation = record.pairCount > 0 ? FitPolynomialRecord(record) : std::nullopt)
        description = Format("%s: %1.6f\n", "Std deviation", *deviation);
    for (int power = record.coefficientCount - 1; power > 0; --power)
        description += Format("%+1.10e*x^%d ", record.coefficients[power], power);
    return description + Format("%+1.10e", record.coefficients[0]);
}

void DrawPolynomial(QPainter& painter, QRect area, const PolynomialRecord& record)
{
    if (area.height() >= LowestHeightWithText) {
        const QString description = Describe(record);
        const int needed = painter.boundingRect(area, Qt::TextWordWrap, description).height();
        const int height = std::min(std::max(needed, 2 * painter.fontMetrics().height()), area.height() / 2);
        painter.setPen(ToQColor(Foreground));
        painter.drawText(area.adjusted(0, area.height() - height, 0, 0), Qt::TextWordWrap, description);
        area.setHeight(area.height() - height);
    }
    XCross chart;
    chart.labelFont = chart.titleFont = painter.font();
    chart.outerRect = Rect::FromQRect(area);
    SetUpAxes(chart, record);
    chart.Draw(painter);
    DrawCurve(painter, chart, record);
    DrawPairs(painter, chart, record);
}

} // namespace

PolyView::PolyView(const QString& caption, QWidget& owner) : QWidget(&owner, Qt::Window)
{
    setWindowTitle(caption);
    setAttribute(Qt::WA_DeleteOnClose);
    resize(500, 400);
    move(0, 0);
}

void PolyView::ShowPolynomial(const PolynomialRecord& record)
{
    m_record = &record;
    show();
    raise();
    update();
}

void PolyView::paintEvent(QPaintEvent*)
{
    constexpr QMargins Margins{4, 8, 4, 2};
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    if (m_record)
        Guarded("PolyView::OnDraw", [&] { DrawPolynomial(painter, rect() - Margins, *m_record); });
}
