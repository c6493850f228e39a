#include "features/trend/paint/state/graph_axes.h"

#include "common/time/clock.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_state.h"

#include <algorithm>
#include <cmath>

namespace {

bool IsSelected(const GraphState& state, const GraphScreen& screen, int position)
{
    if (!state.channelList.empty())
        return TestBit(state.channelList, position);
    if (!screen.channelBits.empty())
        return TestBit(screen.channelBits, position);
    return screen.groupSelection.empty() || !HasChannelGroups(state.project) ||
           TestBit(screen.groupSelection, position);
}

/// A start that lies in the future since summer time has ended is moved back by that hour.
TimeValue InPresentClock(const GraphState& state, TimeValue start)
{
    constexpr double Slack = 2;
    const RingExtent ring = GetRingExtent(state);
    const double ahead = start - ring.now;
    // Before the first scan, nobody knows what a server's clock shows.
    if (ahead < Slack || ring.lastTime >= start || (state.project.IsRemoteView() && ring.scans == 0))
        return start;
    return start - std::ceil(ahead / SecondsPerHour) * SecondsPerHour;
}

} // namespace

TimeValue AxisOrigin(const GraphState& state)
{
    const TimeValue live = state.online ? LiveCurveStart(state.project) : 0;
    return live != 0 ? InPresentClock(state, live) : state.startTime;
}

double TimeToAxis(const GraphState& state, TimeValue time, TimeValue origin)
{
    if (state.displayType == DisplayType::RelativeTime)
        return ToRelativeTime(time, origin);
    return state.displayType == DisplayType::RelativeHours ? (time - origin) / SecondsPerHour : time;
}

TimeValue AxisToTime(const GraphState& state, double value, TimeValue origin)
{
    if (state.displayType == DisplayType::RelativeTime)
        return FromRelativeTime(value, origin);
    return state.displayType == DisplayType::RelativeHours ? value * SecondsPerHour + origin : value;
}

double TimeToAxis(const GraphState& state, TimeValue time)
{
    return TimeToAxis(state, time, AxisOrigin(state));
}

TimeValue AxisToTime(const GraphState& state, double value)
{
    return AxisToTime(state, value, AxisOrigin(state));
}

double SecondsPerAxisUnit(const GraphState& state)
{
    return state.displayType == DisplayType::RelativeHours ? SecondsPerHour : 1;
}

double PixelToAxis(const GraphState& state, double x)
{
    const XCross& chart = state.MainChart();
    return chart.x.minimum + (x - chart.layout.plotLeft) * chart.xScale.unitsPerPixel;
}

double AxisToPixel(const GraphState& state, double value)
{
    return state.MainChart().XToPixel(value);
}

int TimeToPixel(const GraphState& state, TimeValue time)
{
    const Rect& plot = state.screens.front().Plot();
    return static_cast<int>(
        std::clamp<double>(AxisToPixel(state, TimeToAxis(state, time)), -OffPlotPixels, plot.right + OffPlotPixels));
}

int ValueToPixel(const GraphScreen& screen, const XCrossMarker& curve, double value)
{
    const Rect& plot = screen.Plot();
    const double below =
        (curve.axisMaximum - (curve.IsLogarithmic() ? std::log10(value) : value)) / curve.unitsPerPixel;
    if (std::isnan(below))
        return plot.bottom + OffPlotPixels;
    return plot.top +
           static_cast<int>(std::ceil(std::clamp<double>(below, -OffPlotPixels, plot.Height() + OffPlotPixels)));
}

AxisRange VisibleRange(const GraphState& state)
{
    return {state.MainChart().x.minimum, state.MainChart().x.maximum};
}

TimeRange VisibleTimes(const GraphState& state)
{
    const AxisRange range = VisibleRange(state);
    return {AxisToTime(state, range.start), AxisToTime(state, range.end)};
}

void SetVisibleRange(GraphState& state, AxisRange range)
{
    for (GraphScreen& screen : state.screens) {
        screen.chart.x.minimum = range.start;
        screen.chart.x.maximum = range.end;
        screen.chart.x.scaleFlagsOnce = 0;
    }
}

void ClearXRanges(GraphState& state)
{
    SetVisibleRange(state, {});
    state.fullRange = {};
}

const XCrossMarker* FindAxisNode(const XCross& chart, int channelNumber)
{
    // The curves are in channel order.
    const auto found = std::ranges::lower_bound(chart.curves, channelNumber, {}, &XCrossMarker::channelNumber);
    return found != chart.curves.end() && found->channelNumber == channelNumber ? &*found : nullptr;
}

XCrossMarker* FindAxisNode(XCross& chart, int channelNumber)
{
    return const_cast<XCrossMarker*>(FindAxisNode(std::as_const(chart), channelNumber));
}

TrendChannelDisplayInfo ChannelStyle(const GraphState& state, const Channel& channel)
{
    if (channel.number <= std::ssize(state.channelStyles))
        return state.channelStyles[channel.number - 1];
    return {.yMinimum = channel.settings.displayLow,
            .yMaximum = channel.settings.displayHigh,
            .color = channel.prepared.displayColor,
            .secondColor = channel.prepared.secondDisplayColor};
}

bool SuitsScreen(const GraphState& state, const Channel& channel, ScreenKind kind)
{
    if (kind == ScreenKind::Digital)
        return WantsDigitalDisplay(channel);
    return WantsGraphicOutput(channel) || state.noGraphicOutput;
}

bool ScreenShowsChannel(const GraphState& state, const Channel& channel, int screen)
{
    const GraphScreen& shown = state.screens[screen];
    return SuitsScreen(state, channel, shown.screenKind) && IsSelected(state, shown, channel.number - 1);
}
