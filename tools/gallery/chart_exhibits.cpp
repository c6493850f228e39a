#include "common/time/time_value.h"
#include "gallery/exhibit_list.h"
#include "toolkit/paint/chart/trend_curve_painter.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/gauges/analog_meter.h"
#include "toolkit/paint/gauges/bar_gauge.h"
#include "toolkit/paint/primitives.h"

#include <cmath>

namespace {

constexpr TimeValue Morning = 1735045200;
constexpr std::array Colors{Rgb(255, 90, 90), Rgb(90, 220, 90), Rgb(110, 170, 255)};

using Paint = std::function<void(QPainter&)>;

class Picture : public QWidget {
public:
    Picture(QSize size, Paint paint) : m_paint(std::move(paint)) { setFixedSize(size); }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        m_paint(painter);
    }

private:
    Paint m_paint;
};

/// A chart with made-up curves.
struct Sample {
    XCross chart;
    std::deque<TrendCurveState> curves;
    TrendPaintState state{.rowHeight = 15};

    Sample(const Rect& rect, double span)
    {
        chart.outerRect = rect;
        chart.labelFont = chart.titleFont = chart.valueFont = chart.noteFont = MakeFont("Tahoma", 15);
        chart.flags = {ChartFlag::VerticalGrid, ChartFlag::HorizontalGrid};
        chart.gridColor = Rgb(60, 60, 60);
        chart.x.minimum = Morning;
        chart.x.maximum = Morning + span;
        chart.slotCount = chart.maxValueAxes = 3;
        chart.ResetMarkerSlots(true);
    }

    TrendCurveState& Add(const QString& name, double minimum, double maximum, int scale = XCrossMarker::Linear)
    {
        const Color color = Colors[curves.size() % Colors.size()];
        const XCrossMarker axis{.drawn = true,
                                .channelNumber = static_cast<int>(curves.size()) + 1,
                                .scaleFlags = scale,
                                .name = name,
                                .color = color,
                                .axisMinimum = minimum,
                                .axisMaximum = maximum};
        return curves.emplace_back(TrendCurveState{.status = CurveStatus::Valid,
                                                   .color = color,
                                                   .chartsShown = 1,
                                                   .axis = {&chart.AddMarker(axis)},
                                                   .symbolColor = color,
                                                   .ownBarColor = true});
    }

    void Draw(QPainter& painter, Flags<CurveFlag> flags = CurveFlag::Connect, int samples = 400)
    {
        FillRectColor(painter, chart.outerRect.Inflated(5, 5), 0);
        chart.Draw(painter);
        std::vector<TrendCurveState*> all;
        for (TrendCurveState& curve : curves)
            all.push_back(&curve);
        XCross* const charts[] = {&chart};
        TrendCurvePainter trend(painter, charts, state, all);
        for (int sample = 0; sample < samples; ++sample) {
            state.noteWindowEnd = state.xValue = chart.x.minimum + chart.xScale.span * sample / samples;
            for (TrendCurveState& curve : curves) {
                const XCrossMarker& axis = *curve.axis[0];
                const double share = 0.5 + 0.4 * std::sin(sample / 40.0 + axis.channelNumber * 1.3);
                const double level = axis.axisMinimum + share * (axis.axisMaximum - axis.axisMinimum);
                curve.value = axis.IsLogarithmic() ? std::pow(10, level) : level;
            }
            trend.DrawTrendCurves(240, flags);
        }
    }
};

void PaintTrends(QPainter& painter)
{
    Sample lines({5, 5, 995, 335}, 6000);
    lines.Add("Oven [°C]", 0, 250).symbol = CurveSymbol::Triangle;
    lines.Add("Pressure [Pa]", 0, 120000).notes = {
        {.text = "Door opened", .time = Morning + 1500, .color = Rgb(255, 255, 0), .placement = NotePlacement::PlotTop},
        {.text = "Valve", .time = Morning + 3400, .color = Rgb(255, 255, 0), .placement = NotePlacement::Upwards}};
    lines.Add("Drift [V]", -0.02, 0.02);
    lines.state.labelledCurves = 1;
    lines.Draw(painter, {CurveFlag::Connect, CurveFlag::SymbolValues});

    Sample logarithmic({5, 345, 495, 595}, 80 * SecondsPerDay);
    logarithmic.Add("Vacuum [mbar]", -3, 2, XCrossMarker::Logarithmic);
    logarithmic.chart.markers = {
        {Morning + 10 * SecondsPerDay}, {Morning + 40 * SecondsPerDay}, {Morning + 70 * SecondsPerDay}};
    logarithmic.Draw(painter);

    Sample profile({505, 345, 995, 595}, 0);
    profile.chart.x = {.mode = XAxisMode::CenteredCategory, .minimum = 1, .maximum = 8};
    profile.chart.maxValueAxes = 1;
    for (int channel = 0; channel < 8; ++channel)
        profile.Add("Zones [°C]", 0, 100).references = {{80, Rgb(255, 255, 255)}};
    profile.Draw(painter, {CurveFlag::ChannelAxis, CurveFlag::Bars, CurveFlag::ReferenceLines}, 1);

    Sample digital({5, 605, 995, 715}, SecondsPerDay);
    digital.chart.stacked = {.enabled = true, .legendLines = 3};
    digital.chart.master = &digital.chart;
    for (const char* name : {"Pump", "Valve", "Heater"})
        digital.Add(name, 0, 1);
    digital.Draw(painter);
}

void PaintGauges(QPainter& painter)
{
    BarGauge gauge{.value = 72.5,
                   .status = 0,
                   .barColor = Rgb(0, 160, 60),
                   .backgroundColor = Rgb(200, 205, 215),
                   .name = "Oven",
                   .valueText = "72.5 °C"};
    gauge.marks[0] = {true, 85, Rgb(220, 0, 0), "H1"};
    gauge.marks[1] = {true, 10, Rgb(0, 0, 220), "L1"};
    for (const Rect rect :
         {Rect{5, 5, 145, 305}, Rect{150, 5, 240, 205}, Rect{150, 210, 240, 285}, Rect{245, 5, 275, 305}}) {
        gauge.rect = rect;
        gauge.Draw(painter);
    }
    gauge.rect = {280, 5, 420, 305};
    gauge.flags = BarGaugeFlag::Logarithmic;
    gauge.scaleMax = 5;
    gauge.Draw(painter);

    AnalogMeter meter;
    meter.value = 72.5;
    meter.status = 0;
    meter.unitText = " °C";
    meter.alarmLimits = {{.limit = 15, .color = Rgb(80, 80, 255), .kind = AnalogMeterAlarmInfo::Kind::Lower},
                         {.limit = 75, .color = Rgb(255, 200, 0)},
                         {.limit = 90, .color = Rgb(255, 0, 0)}};
    for (const Rect rect : {Rect{430, 5, 730, 305}, Rect{740, 5, 880, 145}}) {
        meter.rect = rect;
        meter.Draw(painter);
    }
    meter.rect = {740, 155, 890, 305};
    meter.flags = AnalogMeterFlag::Logarithmic;
    meter.maximum = 3;
    meter.PrepareAlarmBands();
    meter.Draw(painter);
    DrawBall(painter, {890, 10, 914, 34}, Rgb(220, 0, 0));
}

} // namespace

void AddChartExhibits(Exhibits& exhibits)
{
    exhibits.push_back({"charts-trends", [] { return std::make_unique<Picture>(QSize(1000, 720), PaintTrends); }});
    exhibits.push_back({"charts-gauges", [] { return std::make_unique<Picture>(QSize(920, 310), PaintGauges); }});
}
