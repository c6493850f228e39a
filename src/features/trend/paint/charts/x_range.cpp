#include "features/trend/paint/charts/x_range.h"

#include "common/time/clock.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/charts/graph_texts.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_state.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int Divisions = 10;
constexpr double LongestLookBack = 1e7;
constexpr double ShortestOnlineSpan = 100;
constexpr double LongestOnlineSpan = 1e9;
/// By default an online window shows this part of its ring.
constexpr int RingParts = 10;
constexpr double SpanWithFractions = 100;
/// Below this span, a second is wider than a pixel.
constexpr double SpanWithWideSeconds = 1000;
constexpr double LabelResolution = 0.001;

Flags<XAxisMode> AxisMode(const GraphState& state)
{
    switch (state.displayType) {
    case DisplayType::RelativeTime:
        return {XAxisMode::Time, XAxisMode::RelativeTime};
    case DisplayType::RelativeHours:
        return XAxisMode::Hours;
    case DisplayType::XY:
        return XAxisMode::KeepStart;
    case DisplayType::Profile:
        return state.Has(GraphDisplayFlag::ProfileBars) ? XAxisMode::CenteredCategory : XAxisMode::Category;
    default:
        return XAxisMode::Time;
    }
}

AxisRange ToAxisRange(const GraphState& state, TimeValue start, TimeValue end)
{
    return {TimeToAxis(state, start), TimeToAxis(state, end)};
}

/// The range as the chart would draw it, and the width of a division.
std::pair<AxisRange, double> Scale(const GraphState& state, AxisRange range)
{
    XCross chart;
    chart.x = state.MainChart().x;
    chart.x.minimum = range.start;
    chart.x.maximum = range.end;
    chart.CalcXScale();
    return {{chart.x.minimum, chart.x.maximum}, chart.xScale.step};
}

void TakeWhereUnset(GraphState& state, AxisRange visible, AxisRange full)
{
    if (state.fullRange.IsUnset())
        state.fullRange = Scale(state, full).first;
    if (VisibleRange(state).IsUnset())
        SetVisibleRange(state, visible);
}

void ConfigureXY(GraphState& state)
{
    if (!state.project.channels.Find(state.xAxisChannel))
        state.xAxisChannel = 1;
    const Channel* channel = state.project.channels.Find(state.xAxisChannel);
    if (!channel)
        return;
    if (state.updateFlags.HasAny({GraphUpdate::Channels, GraphUpdate::Settings}))
        ClearXRanges(state);
    const auto [low, high] = std::minmax(channel->settings.displayLow, channel->settings.displayHigh);
    TakeWhereUnset(state, {low, high}, {low, high});
    ChartXAxis& x = state.MainChart().x;
    x.titles = {FormatXAxisDescription(*channel, false), FormatXAxisDescription(*channel, true)};
    x.titleIndex = Settings()->display.yAxisDescription == YAxisDescription::Tag;
}

void ConfigureProfile(GraphState& state)
{
    if (state.updateFlags.Has(GraphUpdate::Channels))
        ClearXRanges(state);
    AxisRange range{1, static_cast<double>(std::max(state.channelCount, 1))};
    const GraphScreen& screen = state.screens.front();
    const std::vector<int> selected = BitsToIntList(
        screen.channelBits.empty() && state.groupManagerShown ? screen.groupSelection : screen.channelBits,
        state.channelCount, 1);
    if (!selected.empty())
        range = {static_cast<double>(selected.front()), static_cast<double>(selected.back())};
    if (range.Span() == 0 && !state.Has(GraphDisplayFlag::ProfileBars))
        range = {std::max(range.start - 1, 1.0), range.end + 1};
    TakeWhereUnset(state, range, range);
}

void ConfigureComparison(GraphState& state)
{
    state.sectionStart = state.sectionEnd = 0;
    if (state.compareCursorFile >= 0 && state.compareCursorFile < std::ssize(state.compareFiles)) {
        state.startTime = state.compareFiles[state.compareCursorFile].startTime;
        state.endTime = state.compareFiles[state.compareCursorFile].endTime;
    }
    double span = state.endTime - state.startTime;
    for (const GraphicCompareInfo& file : state.compareFiles)
        span = std::max(span, file.endTime - file.startTime);
    for (const TrendFile& file : ListDataFiles(state))
        span = std::max(span, file.end - file.start);
    const AxisRange range = ToAxisRange(state, state.startTime, state.startTime + span);
    TakeWhereUnset(state, range, range);
}

void ConfigureRecorded(GraphState& state)
{
    const TimeValue end = std::max(state.endTime, state.startTime + state.project.settings.interval.seconds);
    TakeWhereUnset(state,
                   ToAxisRange(state, state.sectionStart != 0 ? state.sectionStart : state.startTime,
                               state.sectionEnd != 0 ? state.sectionEnd : end),
                   ToAxisRange(state, state.startTime, end));
}

bool ImportsFiles(const CProject& project)
{
    return project.channels.Count() > 0 && project.channels[0].settings.deviceType == DeviceType::FILEDRV;
}

TimeValue OnlineStart(const GraphState& state, const RingExtent& ring)
{
    const double ringSpan = ring.capacity * ring.interval;
    if (ImportsFiles(state.project))
        return GetLocalTimeSeconds() - std::min<double>(SecondsPerDay, ringSpan);
    if (ring.scans == 0)
        return GetLocalTimeSeconds();
    if (state.project.IsRemoteView())
        return state.onlineSpan != 0 ? ring.lastTime - state.onlineSpan : AxisOrigin(state);
    const double lookBack = state.onlineSpan != 0 ? state.onlineSpan : std::min(LongestLookBack, ringSpan / 2);
    const bool clockSetBack = ring.firstTime > ring.lastTime;
    return clockSetBack ? ring.lastTime - lookBack : std::max(ring.firstTime, ring.lastTime - lookBack);
}

void ComputeOnlineRange(GraphState& state, const RingExtent& ring)
{
    const double wished = state.relativeSpan != 0 ? state.relativeSpan : state.onlineSpan;
    TimeValue start = OnlineStart(state, ring);
    double span = wished > 0
                      ? wished
                      : std::clamp(ring.capacity / RingParts * ring.interval, ShortestOnlineSpan, LongestOnlineSpan);
    if (state.sectionEnd > state.sectionStart && state.sectionStart != 0) {
        start = state.sectionStart;
        span = state.sectionEnd - state.sectionStart;
    }
    if (state.displayType != DisplayType::AbsoluteTime)
        start = std::max(start, AxisOrigin(state));
    SetVisibleRange(state, ToAxisRange(state, start, start + span));
    if (std::exchange(state.keepStepOnce, false) || wished > 0)
        state.MainChart().x.scaleFlagsOnce = AxisScaleFlag::ExactStep;
    state.relativeSpan = state.sectionStart = state.sectionEnd = 0;
}

/// Goes at once to where scrolling through the scans would end.
void FollowNewestScan(GraphState& state, const RingExtent& ring)
{
    const double newest = TimeToAxis(state, ring.lastTime);
    const auto [range, step] = Scale(state, VisibleRange(state));
    if (newest <= range.end || step <= 0)
        return;
    const double shift = (std::floor((newest - range.end) / step) + 1) * step;
    SetVisibleRange(state, {range.start + shift, range.end + shift});
    state.MainChart().x.scaleFlagsOnce = AxisScaleFlag::KeepEnd | AxisScaleFlag::ExactStep;
}

/// After the clock was set back, the axis would wait for the scans to reach it again.
bool IsAheadOfClock(const GraphState& state, const RingExtent& ring)
{
    return FollowsNewScans(state) && ring.scans > 0 && !VisibleRange(state).IsUnset() &&
           VisibleTimes(state).first > std::max(ring.lastTime, ring.now);
}

void ConfigureOnline(GraphState& state)
{
    const RingExtent ring = GetRingExtent(state);
    // Kept, so that a relative axis outlasts the end of the measurement.
    state.startTime = AxisOrigin(state);
    if (state.startTime == 0)
        state.startTime = ring.scans > 0 ? ring.firstTime : GetLocalTimeSeconds();
    state.endTime = std::max(ring.lastTime, state.startTime);
    if (VisibleRange(state).IsUnset())
        ComputeOnlineRange(state, ring);
    if (IsAheadOfClock(state, ring)) {
        RestartRelativeAxis(state);
        ComputeOnlineRange(state, ring);
    }
    if (state.showHistory)
        state.fullRange = state.historyRange;
    if (ring.scans > 0 && FollowsNewScans(state))
        FollowNewestScan(state, ring);
}

/// A range that is not rounded has its divisions between the whole seconds.
bool NeedsFractionLabels(const GraphState& state)
{
    const ChartXAxis& x = state.MainChart().x;
    if (state.xAutoScale || !x.mode.Has(XAxisMode::Time) || state.project.settings.interval.seconds >= 1)
        return false;
    const double span = x.maximum - x.minimum;
    const auto isWhole = [](double seconds) { return std::abs(seconds - std::round(seconds)) < LabelResolution; };
    if (state.online)
        return span < SpanWithWideSeconds && !isWhole(span / Divisions);
    return span < SpanWithFractions ||
           (span < SpanWithWideSeconds && !(isWhole(x.minimum) && isWhole(span / Divisions)));
}

void ChooseLabelFormat(GraphState& state)
{
    ChartXAxis& x = state.MainChart().x;
    x.roundEndTimes = GetTimeResolution(state.project) == TimeLayout::DateTime;
    x.forcedTimeUnit = NeedsFractionLabels(state) ? std::optional(AxisTimeUnit::BelowTenSeconds) : std::nullopt;
}

} // namespace

bool FollowsNewScans(const GraphState& state)
{
    return state.online && state.HasTimeAxis() && !state.showHistory && !state.Has(GraphDisplayFlag::NoShift) &&
           state.layout.target == GraphTarget::Window;
}

double DivisionsToReach(const GraphState& state, double value)
{
    const XCross& chart = state.MainChart();
    return value <= chart.x.maximum ? 0 : std::floor((value - chart.x.maximum) / chart.xScale.step) + 1;
}

void ConfigureXAxis(GraphState& state)
{
    ChartXAxis& x = state.MainChart().x;
    x.mode = AxisMode(state);
    x.mode.Assign(XAxisMode::RoundedRange, state.xAutoScale || state.IsProfile());
    x.minimumSpan = state.timeStep;
    x.divisions = Divisions;
    x.titles = {};
    if (state.updateFlags.Has(GraphUpdate::KeepXRange))
        x.scaleFlagsOnce |= AxisScaleFlag::ExactStep;

    if (state.IsXY())
        ConfigureXY(state);
    else if (state.IsProfile())
        ConfigureProfile(state);
    else if (state.online)
        ConfigureOnline(state);
    else if (state.compareMode)
        ConfigureComparison(state);
    else
        ConfigureRecorded(state);
    // Of a single scan, or between two cursors that stand on the same one. It could not be zoomed out of.
    if (const AxisRange shown = VisibleRange(state); shown.Span() <= 0)
        SetVisibleRange(state, {shown.start, shown.start + state.timeStep});
    ChooseLabelFormat(state);
}
