#include "canvas.h"
#include "support/test_folder.h"
#include "toolkit/paint/chart/trend_curve_painter.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/hls_color.h"

#include <QPaintEngine>
#include <QPdfWriter>

#include <gmock/gmock.h>

#include <random>

using testing::AllOf;
using testing::Contains;
using testing::IsSupersetOf;
using testing::Not;

namespace {

constexpr double ChristmasEve = 1735016400; // 24 December 2024, 00:00:00

class Chart : public testing::Test {
protected:
    Chart()
    {
        chart.outerRect = {0, 0, 1000, 400};
        chart.labelFont = chart.titleFont = chart.valueFont = MakeFont("Tahoma", 14);
        chart.x.mode = {};
        chart.x.maximum = 100;
        chart.ResetMarkerSlots(true);
        curve.axis[0] = axis = &chart.AddMarker({.drawn = true, .color = Green, .axisMaximum = 100});
        curve.chartsShown = 1;
        curve.color = Red;
    }

    std::vector<std::string> Labels()
    {
        Recorder recorder;
        QPainter painter(&recorder);
        chart.Draw(painter);
        return recorder.texts;
    }

    /// One sample for each x unit; not-a-number stands for an invalid one.
    void Plot(QPainter& painter, const std::vector<double>& values, double pitch = 1, int labelInterval = 0)
    {
        XCross* const charts[] = {&chart};
        TrendCurvePainter trend(painter, charts, state, curves);
        for (std::size_t index = 0; index < values.size(); ++index) {
            state.noteWindowEnd = state.xValue = index * pitch;
            for (TrendCurveState* each : curves) {
                each->value = values[index];
                each->status = std::isnan(values[index]) ? CurveStatus::NoValue : CurveStatus::Valid;
            }
            trend.DrawTrendCurves(labelInterval, CurveFlag::Connect);
        }
    }

    int X(double value) const { return static_cast<int>(chart.XToPixel(value)); }
    int Y(double value) const
    {
        return chart.layout.plotRect.top +
               static_cast<int>(std::ceil((axis->axisMaximum - value) / axis->unitsPerPixel));
    }
    Rect Column(double x) const { return {X(x), 0, X(x) + 1, 400}; }

    Canvas canvas{1000, 400};
    XCross chart;
    XCrossMarker* axis = nullptr;
    TrendPaintState state;
    TrendCurveState curve;
    std::vector<TrendCurveState*> curves{&curve};
};

} // namespace

TEST_F(Chart, XLabelsSuitTheSpan)
{
    const Flags<XAxisMode> time{XAxisMode::Time, XAxisMode::RoundedRange};
    const struct {
        Flags<XAxisMode> mode;
        double minimum, span;
        std::vector<std::string> labels;
    } cases[] = {
        {time, ChristmasEve + 3, 90, {"00:00:00", "00:00:50", "00:01:40", "24.12.2024"}},
        {time, ChristmasEve, 86400, {"02:00", "22:00", "24.12", "25.12.2024"}},
        {time, ChristmasEve, 2, {"00:00:00.4", "00:00:02.0"}},
        {time | XAxisMode::RelativeTime, 18000, 600, {"00:00:00", "00:10:00", "00.00"}},
        {{}, 2500, 25000, {"2.5", "5.0", "27.5", "E+3 "}},
        {{}, 0.5, 10, {"0.5", "10.5"}},
        {XAxisMode::Hours, 0, 0.2, {"0.02", "0.20", "[h]"}},
    };
    for (const auto& test : cases) {
        chart.x = {.mode = test.mode, .minimum = test.minimum, .maximum = test.minimum + test.span};
        EXPECT_THAT(Labels(), IsSupersetOf(test.labels)) << "span " << test.span;
    }
}

TEST_F(Chart, ACalendarAxisMarksTheFirstOfEachMonth)
{
    chart.x = {.minimum = ChristmasEve, .maximum = ChristmasEve + 100 * 86400};
    chart.Draw(canvas.painter);
    ASSERT_EQ(chart.layout.xGridPositions.size(), 5u); // January to April, and the end
    EXPECT_EQ(chart.layout.xGridPositions[1], X(ChristmasEve + (8 + 31) * 86400));
}

TEST_F(Chart, ValueAxesFactorOutThousandsAndMarkersNumberSections)
{
    axis->axisMaximum = 200000;
    axis->name = "Pressure";
    chart.markers = {{10}, {50}, {90}};
    const auto labels = Labels();
    EXPECT_THAT(labels, IsSupersetOf({" E+3", "180", "Pressure"}));
    EXPECT_EQ(std::ranges::count(labels, "1"), 2);
    EXPECT_EQ(std::ranges::count(labels, "2"), 2);
    EXPECT_THAT(labels, Not(Contains("3")));
}

TEST_F(Chart, AnAxisWithoutRoomForItsNameHasTheShortOne)
{
    axis->name = "1:[bar] Controller 1/Input 17 Pressure";
    axis->shortName = "1:[bar] Pressure";
    EXPECT_THAT(Labels(), Contains(axis->name.toStdString()));
    chart.outerRect.bottom = 200;
    EXPECT_THAT(Labels(), AllOf(Contains(axis->shortName.toStdString()), Not(Contains(axis->name.toStdString()))));
}

TEST_F(Chart, AxesGiveWayWhenTheRoomEnds)
{
    chart.slotCount = chart.maxValueAxes = 10;
    chart.ResetMarkerSlots(false);
    ASSERT_TRUE(chart.curves.empty());
    chart.AddMarker({.options = CurveOption::NoAxis, .axisMaximum = 1});
    for (int count = 0; count < 11; ++count)
        chart.AddMarker({.axisMaximum = 1});
    EXPECT_EQ(chart.axisSlots.front()->listIndex, 1);
    EXPECT_EQ(chart.axisSlots.back()->listIndex, 10);

    chart.Draw(canvas.painter);
    EXPECT_EQ(chart.layout.axesShown, 10);
    chart.outerRect.right = 400;
    chart.Draw(canvas.painter);
    EXPECT_EQ(chart.layout.axesShown, 4);
    chart.outerRect.right = 150;
    chart.Draw(canvas.painter);
    EXPECT_EQ(chart.layout.plotRect, chart.outerRect);
}

TEST_F(Chart, DegenerateRangesAndSizesAreDrawn)
{
    axis->axisMaximum = 0;
    chart.x.maximum = 0;
    chart.flags = {ChartFlag::VerticalGrid, ChartFlag::HorizontalGrid};
    for (const Rect rect : {Rect{0, 0, 1000, 400}, Rect{}, Rect{0, 0, 3, 3}}) {
        chart.outerRect = rect;
        chart.Draw(canvas.painter);
        Plot(canvas.painter, {0, 1e300, -INFINITY, 1});
        EXPECT_GT(chart.xScale.unitsPerPixel, 0);
    }
}

TEST_F(Chart, ThePrintedGridIsNoThickerThanTheCurves)
{
    chart.printing = true;
    chart.gridColor = Red;
    chart.flags = {ChartFlag::VerticalGrid, ChartFlag::HorizontalGrid};
    chart.Draw(canvas.painter);
    EXPECT_EQ(canvas.Count({X(10) - 5, Y(55), X(10) + 5, Y(55) + 1}, Red), 1);
    EXPECT_EQ(canvas.Count({X(15), Y(50) - 5, X(15) + 1, Y(50) + 5}, Red), 1);
}

TEST_F(Chart, InvalidValuesLeaveAGap)
{
    chart.Draw(canvas.painter);
    Plot(canvas.painter, {50, 50, NAN, 50, NAN, 20, 20}, 10);
    EXPECT_EQ(canvas.At(X(5), Y(50)), Red);
    EXPECT_EQ(canvas.Count({X(10) + 1, 0, X(50), 400}, Red), 1) << "only the dot of the lone sample";
    EXPECT_EQ(canvas.At(X(55), Y(20)), Red);
}

TEST_F(Chart, ZeroBreaksALogarithmicCurve)
{
    axis->scaleFlags = XCrossMarker::Logarithmic;
    axis->axisMaximum = 3;
    chart.Draw(canvas.painter);
    Plot(canvas.painter, {100, 100, 0, 10, 10}, 10);
    EXPECT_EQ(canvas.At(X(5), Y(2)), Red);
    EXPECT_EQ(canvas.Count({X(10) + 1, 0, X(30), 400}, Red), 0);
    EXPECT_EQ(canvas.At(X(35), Y(1)), Red);
}

TEST_F(Chart, BatchesGiveThePictureOfSingleSegmentsInFewCalls)
{
    chart.Draw(canvas.painter);
    std::mt19937 random(7);
    for (const std::size_t samples : {50000, 3000}) {
        std::vector<double> values(samples);
        std::ranges::generate(values, [&] { return 40 + random() % 2000 / 100.0; });
        values[samples / 2] = 99;
        const double pitch = 100.0 / samples;
        curve.previousStatus = CurveStatus::NoValue;
        Canvas batched(1000, 400);
        Plot(batched.painter, values, pitch);

        Canvas single(1000, 400);
        single.painter.setPen(Qt::red);
        for (std::size_t index = 1; index < samples; ++index)
            single.painter.drawLine(X((index - 1) * pitch), Y(values[index - 1]), X(index * pitch), Y(values[index]));
        EXPECT_EQ(batched.image, single.image);

        Recorder recorder;
        QPainter painter(&recorder);
        Plot(painter, values, pitch);
        EXPECT_LT(recorder.lineCalls, 5);
    }
}

/// They turn back and leave the image. The other picture is QPainter's, from one piece.
TEST_F(Chart, CurvesKeepTheirOrderWhenTheyAreDrawnInSteps)
{
    constexpr int Samples = 3000;
    constexpr int MostPerStep = 400;
    chart.Draw(canvas.painter);
    XCross* const charts[] = {&chart};
    const std::array pens{QPen(Qt::red), QPen(Qt::green, 3), QPen(Qt::blue, 1, Qt::DashLine), QPen(Qt::yellow)};
    const auto draw = [&](bool inSteps) {
        Canvas picture(1000, 400);
        CurvePixels pixels(picture.image.size());
        std::array<TrendCurveState, pens.size()> states;
        std::vector<TrendCurveState*> all;
        for (std::size_t index = 0; index < pens.size(); ++index) {
            states[index] = curve;
            states[index].pen = &pens[index];
            states[index].color = ToColor(pens[index].color());
            states[index].symbol = index == 0 ? CurveSymbol::FilledSquare : CurveSymbol::None;
            all.push_back(&states[index]);
        }
        TrendPaintState pass{.labelledCurves = 1};
        TrendCurvePainter trend(picture.painter, charts, pass, all, inSteps ? &pixels : nullptr);
        std::mt19937 random(7);
        std::mt19937 steps(1);
        int left = 0;
        for (int sample = 0; sample < Samples; ++sample) {
            pass.xValue = 50 + 55 * std::sin(sample / 40.0);
            for (TrendCurveState* each : all) {
                each->value = 50 + 58 * std::sin(sample / 333.0) + random() % 20;
                each->status = random() % 50 ? CurveStatus::Valid : CurveStatus::NoValue;
            }
            trend.DrawTrendCurves(90, CurveFlag::Connect);
            if (inSteps && --left < 0) {
                left = static_cast<int>(steps() % MostPerStep);
                trend.Pause();
                trend.GoOn(picture.painter);
            }
        }
        trend.Flush();
        return picture.image;
    };
    EXPECT_EQ(draw(true), draw(false));
}

TEST_F(Chart, DigitalRowsStepBetweenTwoLevels)
{
    chart.stacked = {.enabled = true, .firstLegendEntry = 1, .legendLines = 1};
    chart.master = &chart;
    state.rowHeight = 20;
    TrendCurveState scrolledAway = curve;
    scrolledAway.color = Green;
    curves = {&scrolledAway, &curve};
    chart.Draw(canvas.painter);
    Plot(canvas.painter, {1, 0, 0}, 10);
    const int top = chart.layout.plotRect.top;
    EXPECT_EQ(canvas.At(X(5), top + 4), Red);
    EXPECT_EQ(canvas.Count(Column(10), Red), 13);
    EXPECT_EQ(canvas.At(X(15), top + 16), Red);
    EXPECT_EQ(canvas.Count(Column(5), Green), 0);
}

TEST_F(Chart, SymbolsAreStaggeredAndNotesWrittenOncePerPaint)
{
    curve.symbol = CurveSymbol::Cross;
    TrendCurveState second = curve;
    TrendCurveState third = curve;
    curves = {&curve, &second, &third};
    curve.notes = {{.text = "Door open", .time = 3}};
    state.labelledCurves = 3;
    state.rowHeight = 14;
    Recorder recorder;
    QPainter painter(&recorder);
    chart.Draw(painter);
    const std::vector<double> values(80, 50);
    Plot(painter, values, chart.xScale.unitsPerPixel, 90);
    EXPECT_NEAR(second.lastSymbol[0].x - curve.lastSymbol[0].x, 31, 1);
    EXPECT_NEAR(third.lastSymbol[0].x - curve.lastSymbol[0].x, 61, 1);
    EXPECT_EQ(std::ranges::count(recorder.texts, "Door open"), 1);

    ResetCurveNoteFlags(curves);
    Plot(painter, values);
    EXPECT_EQ(std::ranges::count(recorder.texts, "Door open"), 2);
}

TEST_F(Chart, ANoteShowsAllItsLines)
{
    const Color blue = Rgb(0, 0, 255);
    curve.notes = {{.text = "Door\nDoor", .time = 3, .color = blue, .placement = NotePlacement::AboveRight}};
    state.rowHeight = 14;
    chart.Draw(canvas.painter);
    Plot(canvas.painter, std::vector<double>(10, 50));
    const Rect lastLine{X(3), Y(50) - 14, X(3) + 60, Y(50)};
    EXPECT_GT(canvas.Count(lastLine, blue), 0);
    EXPECT_EQ(canvas.Count(lastLine, blue), canvas.Count(lastLine.Translated(0, -14), blue));
}

TEST_F(Chart, PaintsIntoAPdf)
{
    {
        QPdfWriter pdf(TestPath("chart.pdf"));
        QPainter painter(&pdf);
        chart.printing = true;
        chart.Draw(painter);
        Plot(painter, {10, 90, 10}, 40);
    }
    EXPECT_THAT(ReadTestFile(TestPath("chart.pdf")).toStdString(), testing::HasSubstr("DejaVu"));
    EXPECT_EQ(chart.PrintColor(Rgb(250, 250, 241)), 0u);
    EXPECT_EQ(chart.PrintColor(Rgb(200, 0, 0)), Rgb(200, 0, 0));
    EXPECT_NEAR(ContrastRatio(Rgb(118, 118, 118), Rgb(255, 255, 255)), 4.54, 0.01);
    for (const Color pale : {Rgb(255, 255, 0), Rgb(0, 255, 255), Rgb(192, 192, 255), Rgb(255, 192, 192)}) {
        const Color printed = chart.PrintColor(pale);
        EXPECT_GT(ContrastRatio(printed, Rgb(255, 255, 255)), 3.5);
        EXPECT_NEAR(RgbToHls(printed).hue, RgbToHls(pale).hue, 2);
    }
    // New channels get both greens.
    EXPECT_GT(ContrastRatio(chart.PrintColor(Rgb(200, 255, 200)), chart.PrintColor(Rgb(0, 192, 0))), 1.5);
}
