#include "features/trend/paint/interaction/graph_zoom.h"

#include "common/numbers/axis_scale.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/recorded_blocks.h"
#include "features/trend/paint/charts/screen_charts.h"
#include "features/trend/paint/charts/screen_layout.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_state.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int FewestScansInView = 10;
constexpr double CoarsestValueResolution = 0.01;
constexpr int DigitsOfRange = 2; ///< behind the first, that a zoom keeps
constexpr double StepTolerance = 1e-7;
constexpr double RoomAfterNow = 0.1; ///< of the span
constexpr int ScansBeforeNow = 20;

/// Moves the range back inside what was recorded, and shortens it only where it must.
AxisRange KeptInData(const GraphState& state, AxisRange range)
{
    if (state.online || state.fullRange.IsUnset())
        return range;
    if (range.end > state.fullRange.end)
        range = {state.fullRange.end - range.Span(), state.fullRange.end};
    range.start = std::max(range.start, state.fullRange.start);
    return range;
}

/// Whether the file has any in the range, which may begin between two of them.
bool HasScans(CProject& project, const QString& file, TimeRange range)
{
    const double interval = project.settings.interval.seconds;
    RecordedBlocks recorded(project, {.file = file});
    return !recorded.FindSpans({range.first - interval, std::max(range.last, range.first + interval)}).empty();
}

std::optional<AxisRange> BandXRange(const GraphState& state, int x1, int x2)
{
    const int plotLeft = state.screens.front().Plot().left;
    if (std::max(x1, x2) < plotLeft)
        return std::nullopt;
    AxisRange range{PixelToAxis(state, std::max(std::min(x1, x2), plotLeft)), PixelToAxis(state, std::max(x1, x2))};
    range.end = std::max(range.end, range.start + FewestScansInView * state.timeStep);
    if (!state.fullRange.IsUnset())
        range = {std::max(range.start, state.fullRange.start), std::min(range.end, state.fullRange.end)};
    return range.Span() > 0 ? std::optional(range) : std::nullopt;
}

/// The fractions count from the bottom of the plot.
void ZoomValueAxis(const GraphState& state, XCrossMarker& curve, double lowFraction, double highFraction, bool exact)
{
    const double range = curve.axisMaximum - curve.axisMinimum;
    if (range <= 0)
        return;
    const double unit = std::min(CoarsestValueResolution, std::pow(10, std::floor(std::log10(range)) - DigitsOfRange));
    const double low = std::floor((curve.axisMinimum + lowFraction * range) / unit) * unit;
    const double high = std::ceil((curve.axisMinimum + highFraction * range) / unit) * unit;
    AxisScaleInfo scale{.minimum = low,
                        .maximum = high > low ? high : curve.axisMaximum,
                        .divisions = state.axisLines,
                        .flags = exact ? AxisScaleFlag::FixedDivisions : 0,
                        .groupSize = state.axisLabelStep};
    ComputeAxisScale(scale);
    // A logarithmic axis has one division for each decade, so it can only end at whole ones.
    curve.rangeMinimum = curve.IsLogarithmic() ? std::floor(low) : scale.minimum;
    curve.rangeMaximum = curve.IsLogarithmic() ? std::max(std::ceil(high), curve.rangeMinimum + 1) : scale.maximum;
}

/// The chart would widen a range that does not start at one of its divisions to the next standard span.
AxisRange OnDivisions(AxisRange range)
{
    AxisScaleInfo scale{
        .minimum = range.start, .maximum = range.end, .flags = AxisScaleFlag::Time | AxisScaleFlag::NoWidening};
    ComputeAxisScale(scale);
    return {scale.minimum, scale.maximum};
}

std::optional<AxisRange> StepByTable(const GraphState& state, ZoomDirection direction)
{
    const std::span<const double> spans = GetNiceTimeSteps();
    const int index = state.MainChart().xScale.timeTableIndex + (direction == ZoomDirection::In ? -1 : 1);
    if (index < 0 || index >= std::ssize(spans))
        return std::nullopt;
    const double span = spans[index];
    const AxisRange visible = VisibleRange(state);
    if (!state.online) {
        const AxisRange range = KeptInData(state, {visible.start, visible.start + span});
        return range == state.fullRange ? range : OnDivisions(range);
    }

    double end = visible.end;
    if (direction == ZoomDirection::In)
        end = TimeToAxis(state, GetRingExtent(state).now + span * RoomAfterNow);
    if (state.displayType == DisplayType::RelativeTime)
        end = std::max(end, TimeToAxis(state, AxisOrigin(state)) + span);
    if (state.showHistory)
        end = std::min(end, state.historyRange.end);
    return OnDivisions({end - span, end});
}

/// From one step of the series 1, 2, 5 to its neighbour.
double StepFactor(const GraphState& state, ZoomDirection direction)
{
    const double step = state.MainChart().xScale.step;
    const bool inSeries = state.xAutoScale && !state.IsProfile() && step > 0;
    const long digit = inSeries ? std::lround(step / std::pow(10, std::floor(std::log10(step) + StepTolerance))) : 1;
    if (direction == ZoomDirection::In)
        return digit == 5 ? 0.4 : 0.5;
    return digit == 2 ? 2.5 : 2;
}

void ScrollTo(GraphState& state, double start)
{
    SetVisibleRange(state, {start, start + VisibleRange(state).Span()});
    state.updateFlags.Set({GraphUpdate::KeepXRange, GraphUpdate::KeepControls});
}

bool ScrollWithinLimits(GraphState& state, double start)
{
    const AxisRange limits = GetTimeScrollInfo(state).limits;
    const AxisRange visible = VisibleRange(state);
    start = std::max(std::min(start, limits.end - visible.Span()), limits.start);
    if (start == visible.start)
        return false;
    ScrollTo(state, start);
    return true;
}

XCrossMarker** SlotOf(GraphState& state, int screen, int slot)
{
    std::vector<XCrossMarker*>& axisSlots = state.screens.at(screen).chart.axisSlots;
    return slot < std::ssize(axisSlots) ? &axisSlots[slot] : nullptr;
}

} // namespace

void ZoomHistory::PushZoom(const GraphState& state)
{
    GVZoomInfo entry{VisibleRange(state), {}};
    for (int screen = 0; screen < state.screenCount; ++screen) {
        for (const XCrossMarker& curve : state.screens[screen].chart.curves)
            entry.screens[screen].push_back({curve.rangeMinimum, curve.rangeMaximum});
    }
    if (m_entries.size() == MaxEntries)
        m_entries.pop_front();
    m_entries.push_back(std::move(entry));
    m_index = m_entries.size() - 1;
}

bool ZoomHistory::PreviousZoom(GraphState& state)
{
    if (!HasPrevious())
        return false;
    --m_index;
    RestoreZoom(state);
    return true;
}

bool ZoomHistory::NextZoom(GraphState& state)
{
    if (!HasNext())
        return false;
    ++m_index;
    RestoreZoom(state);
    return true;
}

void ZoomHistory::Clear()
{
    m_entries.clear();
    m_index = 0;
}

void ZoomHistory::RestoreZoom(GraphState& state) const
{
    const GVZoomInfo& entry = m_entries[m_index];
    SetVisibleRange(state, entry.x);
    for (int screen = 0; screen < state.screenCount; ++screen) {
        std::deque<XCrossMarker>& curves = state.screens[screen].chart.curves;
        for (std::size_t index = 0; index < std::min(curves.size(), entry.screens[screen].size()); ++index) {
            curves[index].rangeMinimum = entry.screens[screen][index].minimum;
            curves[index].rangeMaximum = entry.screens[screen][index].maximum;
        }
    }
}

std::optional<int> FindScreenAt(const GraphState& state, Point point)
{
    for (int screen = 0; screen < state.screenCount; ++screen) {
        if (state.screens[screen].Plot().Contains(point))
            return screen;
    }
    return std::nullopt;
}

bool ApplyRubberBandZoom(GraphState& state, ZoomHistory& history, Point anchor, Point end, ZoomChoice choice)
{
    const std::optional<AxisRange> xRange = BandXRange(state, anchor.x, end.x);
    const std::optional<int> screen = choice.y ? FindScreenAt(state, anchor) : std::nullopt;
    if (choice.x ? !xRange : !screen)
        return false;
    const Rect plot = state.screens[screen.value_or(0)].Plot();
    const int top = std::max(std::min(anchor.y, end.y), plot.top);
    const int bottom = std::min(std::max(anchor.y, end.y), plot.bottom);
    if (screen && top == bottom)
        return false;

    if (history.IsEmpty())
        history.PushZoom(state);
    if (choice.x)
        SetVisibleRange(state, *xRange);
    if (screen) {
        const auto fraction = [&](int y) { return static_cast<double>(plot.bottom - y) / plot.Height(); };
        for (XCrossMarker& curve : state.screens[*screen].chart.curves)
            ZoomValueAxis(state, curve, fraction(bottom), fraction(top), choice.exact);
        CenterValueAxes(state);
    }
    history.PushZoom(state);
    return true;
}

bool XZoomStep(GraphState& state, ZoomDirection direction)
{
    const AxisRange visible = VisibleRange(state);
    const bool finest = state.MainChart().xScale.step <= state.timeStep + StepTolerance;
    if (direction == ZoomDirection::In && finest && !(state.xAutoScale && state.IsProfile()))
        return false;

    std::optional<AxisRange> range =
        KeptInData(state, {visible.start, visible.start + visible.Span() * StepFactor(state, direction)});
    if (state.xAutoScale && state.HasTimeAxis() && state.displayType != DisplayType::RelativeHours)
        range = StepByTable(state, direction);
    if (!range)
        return false;
    range->end = std::min(range->end, TimeValueLimit);
    if (*range == visible || range->Span() <= 0)
        return false;
    SetVisibleRange(state, *range);
    return true;
}

void ToggleXAutoScale(GraphState& state)
{
    state.xAutoScale = !state.xAutoScale;
    if (state.displayType == DisplayType::AbsoluteTime) {
        const AxisRange visible = VisibleRange(state);
        state.sectionStart = state.online ? visible.start : std::max(visible.start, state.startTime);
        state.sectionEnd = state.online ? visible.end : std::min(visible.end, state.endTime);
    } else if (!state.online) {
        state.sectionStart = state.startTime;
        state.sectionEnd = state.endTime;
    }
    ClearXRanges(state);
}

bool HasDefaultRange(const GraphState& state)
{
    const PresetTimes& preset = state.project.settings.presetTimes;
    const bool openedWithSection = state.sectionGiven || (state.online ? preset.online : preset.offline).enabled;
    return openedWithSection && !state.showHistory && !state.IsProfile();
}

void ResetZoom(GraphState& state, ResetRange range, TimeRange givenSection)
{
    state.channelStyles.clear();
    ResetValueAxes(state);
    CenterValueAxes(state);
    if (state.showHistory) {
        SetVisibleRange(state, state.historyRange);
        return;
    }
    if (!HasDefaultRange(state)) {
        if (!state.online && state.timeRangeMode == 0 && !state.compareMode)
            ReadFileRange(state);
        state.sectionStart = state.sectionEnd = 0;
    } else if (range == ResetRange::Default) {
        state.sectionStart = givenSection.first;
        state.sectionEnd = givenSection.last;
        SetInitialSection(state, false);
        state.xAutoScale = false;
    } else if (state.online) {
        const RingExtent ring = GetRingExtent(state);
        state.sectionEnd = ring.now - ScansBeforeNow * ring.interval;
        state.sectionStart = state.sectionEnd - std::max(ring.scans, 1) * ring.interval;
    } else {
        state.sectionStart = state.startTime;
        state.sectionEnd = state.endTime;
    }
    ClearXRanges(state);
}

void CenterValueAxes(GraphState& state)
{
    for (GraphScreen& screen : state.screens)
        screen.scrollPosition = GraphScreen::NeutralScroll;
}

bool SelectAutoFileForRange(GraphState& state, TimeRange& range)
{
    if (state.timeRangeMode != 0)
        return false;
    std::vector<AFInfo> holders = CopyAutoFileList(state.project);
    std::erase_if(holders, [&](const AFInfo& each) {
        return IsSamePath(each.path, state.currentFile) || range.first < each.firstTime || range.first > each.lastTime;
    });
    const bool isInShownFile = range.first >= state.startTime && range.first <= state.endTime;
    if (holders.empty() || (isInShownFile && HasScans(state.project, state.currentFile, range)))
        return false;
    // An older file that was continued spans those that were recorded meanwhile.
    const AFInfo file = *std::ranges::max_element(holders, {}, &AFInfo::firstTime);
    if (isInShownFile && !HasScans(state.project, file.path, range))
        return false;
    const auto index = static_cast<int>(state.autoFiles.Paths().indexOf(file.path));
    if (index < 0 || state.compareMode || state.dafEditMode || !SelectAutoFile(state, AutoFileStep::Index, index))
        return false;
    range.last = std::min(range.last, file.lastTime);
    return true;
}

void ZoomToTimes(GraphState& state, TimeRange range)
{
    if (!state.online) {
        SelectAutoFileForRange(state, range);
        const double length = range.last - range.first;
        range.first = std::clamp(range.first, state.startTime, std::max(state.startTime, state.endTime));
        range.last = std::min(range.last < range.first ? range.first + length : range.last, state.endTime);
        state.fullRange = {TimeToAxis(state, state.startTime), TimeToAxis(state, state.endTime)};
    }
    range.last = std::max(range.last, range.first + state.project.settings.interval.seconds);
    state.xAutoScale = false;
    SetVisibleRange(state, {TimeToAxis(state, range.first), TimeToAxis(state, range.last)});
}

void ZoomToHours(GraphState& state, double first, double second)
{
    AxisRange range{std::max(std::min(first, second), 0.0), std::max(first, second)};
    if (range.end < 0)
        range.end = 1;
    if (!state.online) {
        state.fullRange = {0, (state.endTime - state.startTime) / SecondsPerHour};
        range.end = std::min(range.end, state.fullRange.end);
        if (range.start >= state.fullRange.end)
            range.start = 0;
    }
    if (range.start == range.end)
        range.end += 1;
    state.xAutoScale = false;
    SetVisibleRange(state, range);
}

bool ScrollDivisions(GraphState& state, int count)
{
    return ScrollWithinLimits(state, VisibleRange(state).start + count * state.MainChart().xScale.step);
}

bool ScrollToPosition(GraphState& state, int position)
{
    const TimeScrollInfo info = GetTimeScrollInfo(state);
    const bool atEnd = position > info.maximum - info.page;
    return ScrollWithinLimits(state, atEnd ? info.limits.end : info.limits.start + position * info.unit);
}

bool CycleAxisSlot(GraphState& state, int screen, int slot, bool forward)
{
    XCrossMarker** axis = SlotOf(state, screen, slot);
    if (!axis || !*axis)
        return false;
    std::deque<XCrossMarker>& curves = state.screens[screen].chart.curves;
    const auto count = std::ssize(curves);
    auto index = std::ranges::find(curves, *axis, [](XCrossMarker& curve) { return &curve; }) - curves.begin();
    for (auto tried = count; tried > 0; --tried) {
        index = (index + (forward ? 1 : count - 1)) % count;
        if (curves[index].drawn) {
            *axis = &curves[index];
            return true;
        }
    }
    return false;
}

bool SetAxisSlot(GraphState& state, int screen, int slot, int channelNumber)
{
    XCrossMarker** axis = SlotOf(state, screen, slot);
    XCrossMarker* curve = FindAxisNode(state.screens[screen].chart, channelNumber);
    if (axis && curve)
        *axis = curve;
    return axis && curve;
}

void BuildVisibleAxes(GraphState& state, int screen)
{
    std::vector<int>& wished = state.screens.at(screen).wishedAxes;
    wished.clear();
    for (const Channel& channel : state.project.channels) {
        const bool isXAxis = state.IsXY() && channel.number == state.xAxisChannel;
        if (!isXAxis && ScreenShowsChannel(state, channel, screen) && std::ssize(wished) < MaxValueAxes)
            wished.push_back(channel.number);
    }
}
