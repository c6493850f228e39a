#include "features/trend/paint/charts/screen_charts.h"

#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "features/trend/paint/charts/graph_texts.h"
#include "features/trend/paint/charts/screen_layout.h"
#include "features/trend/paint/charts/x_range.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/paint/state/graph_state.h"

#include <algorithm>

namespace {

constexpr Color Black = Rgb(0, 0, 0);
constexpr Color Paper = Rgb(255, 255, 255);
constexpr int NarrowestAxisColumn = 60;

void ResetValueRange(const GraphState& state, XCrossMarker& curve, const Channel& channel)
{
    const int position = channel.number - 1;
    const auto overridden = [position](const std::vector<float>& overrides, double own) {
        return position < std::ssize(overrides) ? overrides[position] : own;
    };
    const bool logarithmic = channel.settings.display.Has(DisplayFlag::Logarithmic);
    AxisScaleInfo scale{.minimum = overridden(state.minimumOverrides, ChannelStyle(state, channel).yMinimum),
                        .maximum = overridden(state.maximumOverrides, ChannelStyle(state, channel).yMaximum),
                        .divisions = state.axisLines,
                        .flags = logarithmic ? XCrossMarker::Logarithmic : XCrossMarker::Linear};
    ComputeAxisScale(scale);
    curve.scaleFlags = scale.flags;
    curve.rangeMinimum = scale.minimum;
    curve.rangeMaximum = scale.maximum;
}

void ResetValueRanges(const GraphState& state, XCross& chart)
{
    for (XCrossMarker& curve : chart.curves) {
        if (const Channel* channel = state.project.channels.Find(curve.channelNumber))
            ResetValueRange(state, curve, *channel);
    }
}

/// The numbers of the channels that the screen must have curves for.
std::vector<int> SuitedChannels(const GraphState& state, const GraphScreen& screen)
{
    std::vector<int> numbers;
    for (const Channel& channel : state.project.channels) {
        if (SuitsScreen(state, channel, screen.screenKind))
            numbers.push_back(channel.number);
    }
    return numbers;
}

/// True when the list was built anew.
bool UpdateCurveList(const GraphState& state, GraphScreen& screen)
{
    XCross& chart = screen.chart;
    const std::vector<int> numbers = SuitedChannels(state, screen);
    const bool rebuild = state.updateFlags.Has(GraphUpdate::Channels) || chart.axisSlots.empty() ||
                         !std::ranges::equal(numbers, chart.curves, {}, {}, &XCrossMarker::channelNumber);
    if (rebuild) {
        chart.slotCount = MaxValueAxes;
        chart.ResetMarkerSlots(true);
        for (const int number : numbers)
            chart.AddMarker({.channelNumber = number});
    }
    if (rebuild || state.updateFlags.Has(GraphUpdate::Settings))
        ResetValueRanges(state, chart);
    return rebuild;
}

void ApplyAxisScroll(int position, XCrossMarker& curve)
{
    const double shift = curve.IsLogarithmic() ? 0
                                               : (position - GraphScreen::NeutralScroll) *
                                                     (curve.rangeMaximum - curve.rangeMinimum) / curve.divisions;
    curve.axisMinimum = curve.rangeMinimum - shift;
    curve.axisMaximum = curve.rangeMaximum - shift;
}

void SetupCurve(const GraphState& state, int screenIndex, XCrossMarker& curve)
{
    const GraphScreen& screen = state.screens[screenIndex];
    const Channel& channel = *state.project.channels.Find(curve.channelNumber);
    const TrendChannelDisplayInfo style = ChannelStyle(state, channel);
    curve.drawn = style.visible && ScreenShowsChannel(state, channel, screenIndex) &&
                  !(state.IsXY() && channel.number == state.xAxisChannel);
    curve.color = style.color;
    curve.unitText = channel.settings.unit;
    curve.divisions = std::max(state.axisLines, 1);
    curve.labelEvery = curve.IsLogarithmic() ? 1 : std::clamp(state.axisLabelStep, 1, curve.divisions);
    ApplyAxisScroll(screen.IsDigital() ? GraphScreen::NeutralScroll : screen.scrollPosition, curve);
}

/// The wished channels first, then those that are drawn, then the rest. On paper nobody can tell that an axis belongs
/// to no curve.
void FillAxisSlots(GraphScreen& screen)
{
    XCross& chart = screen.chart;
    std::vector<XCrossMarker*> owners;
    for (const int number : std::exchange(screen.wishedAxes, {})) {
        if (XCrossMarker* curve = FindAxisNode(chart, number); curve && (curve->drawn || !chart.printing))
            owners.push_back(curve);
    }
    for (const bool drawn : {true, false}) {
        for (XCrossMarker& curve : chart.curves) {
            if (curve.drawn == drawn && owners.size() < MaxValueAxes && std::ranges::count(owners, &curve) == 0)
                owners.push_back(&curve);
        }
    }
    owners.resize(MaxValueAxes);
    chart.axisSlots = owners;
}

void SetChartLook(const GraphState& state, GraphScreen& screen)
{
    XCross& chart = screen.chart;
    chart.outerRect = screen.screenRect;
    if (state.HasControls())
        chart.outerRect.left += GraphLayout::ScrollBarSize;
    chart.master = &state.MainChart();
    chart.printing = state.IsPrinting();
    chart.backgroundColor = chart.printing ? Paper : state.look.backgroundColor;
    chart.axisColor = chart.printing ? Black : state.look.axisColor;
    chart.gridColor = chart.printing ? Black : state.look.gridColor;
    chart.labelFont = chart.valueFont = chart.noteFont = state.layout.labelFont;
    chart.titleFont = state.layout.descriptionFont;
    chart.flags.Assign({ChartFlag::VerticalGrid, ChartFlag::HorizontalGrid}, screen.grid);
    chart.flags.Assign(ChartFlag::KeepMargins, screen.IsDigital());
    chart.maxValueAxes = screen.axisCount;
    chart.minimumAxisColumnWidth = state.layout.Scaled(NarrowestAxisColumn);
    chart.stacked = {screen.IsDigital(), screen.firstDigitalLine, screen.visibleLines};
    chart.describe = [&state, full = !screen.IsDigital()](XCrossMarker& curve) {
        if (const Channel* const channel = state.project.channels.Find(curve.channelNumber)) {
            curve.name = FormatAxisDescription(state, *channel, full);
            curve.shortName = FormatShortAxisDescription(state, *channel);
        }
    };
    screen.exposedLeft = 0;
}

void MarkZones(const GraphState& state, XCross& chart)
{
    chart.markers.clear();
    const DAFInfo* file = state.dafEditMode ? ShownDAF(state) : nullptr;
    if (!file || file->zones.empty() || !state.HasTimeAxis())
        return;
    for (const DAFZoneInfo& zone : file->zones)
        chart.markers.push_back({TimeToAxis(state, zone.start, 0)});
    chart.markers.push_back({TimeToAxis(state, file->zones.back().end, 0)});
}

void DrawCharts(GraphState& state, QPainter& painter)
{
    std::vector<XCross*> charts;
    for (GraphScreen& screen : state.ShownScreens()) {
        screen.chart.CalcLayout(painter, ChartPart::Everything);
        charts.push_back(&screen.chart);
    }
    XCross::AlignCharts(charts);
    const XCross& main = state.MainChart();
    for (int screen = 0; screen < state.screenCount; ++screen) {
        XCross* const chart = charts[screen];
        if (chart->stacked.enabled)
            chart->layout.axisColumnWidth = chart->layout.plotLeft - chart->outerRect.left;
        chart->timesFrom =
            state.HasControls() ? GetAxisButtonRect(state, screen, chart->layout.axesShown - 1).right : 0;
        chart->layoutValid = true;
        chart->Draw(painter, {ChartPart::Everything, ChartPart::KeepBackground});
        Rect& plot = chart->layout.plotRect;
        plot.right = main.layout.plotRect.right;
        // A value at the very end of an axis lies on the edge.
        chart->clip = Rect{plot.left, plot.top, plot.right + 1, plot.bottom + !chart->stacked.enabled};
    }
}

} // namespace

void ConfigureScreenCharts(GraphState& state, QPainter& painter)
{
    ++state.configurationCount;
    state.channelCount = state.project.channels.Count();
    state.noGraphicOutput = std::ranges::none_of(state.project.channels, WantsGraphicOutput);
    UpdateTimeStep(state);
    ConfigureXAxis(state);
    for (int index = 0; index < state.screenCount; ++index) {
        GraphScreen& screen = state.screens[index];
        screen.chart.x = ChartXAxis(state.MainChart().x);
        SetChartLook(state, screen);
        const bool rebuilt = UpdateCurveList(state, screen);
        for (XCrossMarker& curve : screen.chart.curves)
            SetupCurve(state, index, curve);
        if (rebuilt || !screen.wishedAxes.empty())
            FillAxisSlots(screen);
        MarkZones(state, screen.chart);
    }
    state.chartsConfigured = true;
    state.updateFlags.Clear({GraphUpdate::Channels, GraphUpdate::Settings, GraphUpdate::KeepXRange});
    DrawCharts(state, painter);

    const Rect& plot = state.screens.front().Plot();
    for (Rect* band : {&state.layout.alarmRangeBandRect, &state.layout.profileLabelBandRect}) {
        band->left = plot.left;
        band->right = plot.right;
    }
}

void ResetValueAxes(GraphState& state)
{
    for (GraphScreen& screen : state.screens)
        ResetValueRanges(state, screen.chart);
}
