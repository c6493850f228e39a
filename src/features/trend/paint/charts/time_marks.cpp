#include "features/trend/paint/charts/overlays.h"

#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/event_state.h"
#include "engine/project/scan/time_base.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/paint/primitives.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr Color AlarmColor = Rgb(255, 0, 0);
constexpr Color ButtonFace = Rgb(224, 224, 224);
constexpr Color ButtonEdge = Rgb(96, 96, 96);
constexpr int TextGap = 2;
constexpr int NowMarkerHalfWidth = 4;

/// They are not in order where the clock was set back.
std::vector<AlarmRangeInfo> RangesWithin(const std::vector<AlarmRangeInfo>& ranges, TimeRange shown)
{
    std::vector<AlarmRangeInfo> within;
    std::ranges::copy_if(ranges, std::back_inserter(within), [&](const AlarmRangeInfo& range) {
        return range.end >= shown.first && range.start <= shown.last;
    });
    return within;
}

std::vector<AlarmRangeInfo> VisibleAlarmRanges(const GraphState& state)
{
    TimeRange shown = VisibleTimes(state);
    // A comparison shows those of the file that has the cursors.
    if (state.compareMode)
        shown = {std::max(shown.first, state.startTime), std::min(shown.last, state.endTime)};
    if (!state.online)
        return RangesWithin(state.alarmRanges, shown);
    const std::scoped_lock lock(ChannelAlarmLock());
    return RangesWithin(state.project.alarms.ranges, shown);
}

/// The text of a group begins with "$GROUP:".
QStringView GroupOf(QStringView text)
{
    const qsizetype colon = text.startsWith(u'$') ? text.indexOf(u':') : 0;
    return colon > 0 ? text.sliced(1, colon - 1) : QStringView();
}

QStringList SelectedGroups(const GraphState& state)
{
    QStringList groups;
    for (const GraphScreen& screen : state.ShownScreens())
        groups += screen.groupPath.split(u'\t');
    return groups;
}

/// Without the texts of groups that are not selected, and without those that the next ones in the same pixel column
/// hide: a project can have a hundred thousand.
std::vector<EventLogInfo> VisibleEvents(const GraphState& state)
{
    constexpr int MostInColumn = 4;
    const bool withTexts = state.Has(GraphDisplayFlag::EventTexts);
    const QStringList groups = SelectedGroups(state);
    const auto isShown = [&](const EventLogInfo& event) {
        const QStringView group = withTexts ? GroupOf(event.text) : QStringView();
        return group.isNull() || groups.contains(group);
    };
    TimeRange shown = VisibleTimes(state);
    if (state.online)
        shown.first = std::max(shown.first, std::min(GetRingExtent(state).firstTime, AxisOrigin(state)));

    std::vector<EventLogInfo> events;
    std::optional<int> column;
    int countInColumn = 0;
    const std::scoped_lock lock(state.project.events.lock);
    const std::vector<EventLogInfo>& log = state.project.events.log;
    const auto first = std::ranges::lower_bound(log, shown.first, {}, &EventLogInfo::time);
    const auto end = std::ranges::upper_bound(first, log.end(), shown.last, {}, &EventLogInfo::time);
    for (const EventLogInfo& event : std::ranges::subrange(first, end) | std::views::reverse) {
        const int x = TimeToPixel(state, event.time);
        if (std::exchange(column, x) != x)
            countInColumn = 0;
        if (countInColumn < MostInColumn && isShown(event)) {
            events.push_back(event);
            ++countInColumn;
        }
    }
    std::ranges::reverse(events);
    return events;
}

QString EventText(const GraphState& state, const EventLogInfo& event)
{
    const QString text = GroupOf(event.text).isNull() ? event.text : event.text.sliced(1);
    const bool date = state.Has(GraphDisplayFlag::EventDate);
    const bool time = state.Has(GraphDisplayFlag::EventTime);
    if (!date && !time)
        return text;
    const TimeLayout layout = date && time ? TimeLayout::DateTime : date ? TimeLayout::Date : TimeLayout::Time;
    return FormatDateTime(event.time, layout) + ":  " + text;
}

void DrawEventTick(const GraphState& state, QPainter& painter, int x)
{
    const int bottom = state.screens.front().Plot().bottom;
    DrawLine(painter, x, bottom + 1, x, bottom + state.layout.charHeight / 2);
    TextOutString(painter, x + TextGap, bottom, "E");
}

void DrawEventBox(const GraphState& state, QPainter& painter, int x, const QString& text)
{
    const Rect& band = state.layout.eventBandRect;
    const int width = GetTextWidth(painter, text) + 2 * TextGap;
    const int left = std::max(std::min(x - width / 2, band.right - TextGap - width), band.left);
    const Rect box{left, band.top, left + width, band.bottom - state.layout.charHeight / 4};
    DrawLine(painter, x, box.bottom, x, state.ShownScreens().back().Plot().top);

    const PainterState saved(painter);
    if (!state.IsPrinting())
        FillRectColor(painter, box, ButtonFace);
    DrawRectOutlineColor(painter, box, ButtonEdge);
    painter.setPen(Qt::black);
    TextOutString(painter, left + TextGap, box.top, text);
}

void DrawUprightEvent(const GraphState& state, QPainter& painter, int x, const QString& text)
{
    const GraphScreen& screen = state.screens.front();
    const Rect& plot = screen.Plot();
    const int line = state.layout.charHeight;
    if (x + line < screen.exposedLeft)
        return; // It has scrolled along with the curves.
    const PainterState saved(painter);
    painter.setClipRect(screen.chart.clip.value_or(plot).ToQRect(), Qt::IntersectClip);
    const int length = GetTextWidth(painter, text);
    const int foot = state.eventTextPosition == EventTextPosition::FromTop ? std::min(plot.top + length, plot.bottom)
                                                                           : plot.bottom - line / 4;
    if (!state.Has(GraphDisplayFlag::EventTransparent))
        FillRectColor(painter, {x, foot - length, x + line, foot}, screen.chart.backgroundColor);
    TextOutRotated(painter, x, foot, 90, text);
    DrawLine(painter, x, plot.top, x, plot.bottom);
}

} // namespace

void PaintAlarmRanges(const GraphState& state, QPainter& painter)
{
    if (!state.Has(GraphDisplayFlag::AlarmRanges) || !state.HasTimeAxis())
        return;
    const Rect& band = state.layout.alarmRangeBandRect;
    if (!state.IsPrinting())
        FillRectColor(painter, band, ButtonFace);
    DrawRectOutlineColor(painter, {band.left, band.top, band.right, band.bottom - 1}, ButtonEdge);
    for (const AlarmRangeInfo& range : VisibleAlarmRanges(state)) {
        const int left =
            std::clamp(TimeToPixel(state, range.start), band.left + 1, std::max(band.right - 1, band.left + 1));
        const int right = std::max(std::min(TimeToPixel(state, range.end), band.right), left + 1);
        FillRectColor(painter, {left, band.top + 1, right, band.bottom - 1}, AlarmColor);
    }
}

void PaintEventMarks(const GraphState& state, QPainter& painter)
{
    if (!state.HasTimeAxis())
        return;
    const PainterState saved(painter);
    painter.setFont(state.layout.labelFont);
    painter.setPen(ToQColor(state.MainChart().axisColor));
    const bool withTexts = state.Has(GraphDisplayFlag::EventTexts);
    if (withTexts && !state.IsPrinting())
        FillRectColor(painter, state.layout.eventBandRect, state.look.backgroundColor);
    for (const EventLogInfo& event : VisibleEvents(state)) {
        const int x = TimeToPixel(state, event.time);
        if (!withTexts)
            DrawEventTick(state, painter, x);
        else if (state.eventTextPosition == EventTextPosition::AboveTrend)
            DrawEventBox(state, painter, x, EventText(state, event));
        else
            DrawUprightEvent(state, painter, x, EventText(state, event));
    }
}

void PaintProfileTime(const GraphState& state, QPainter& painter)
{
    if (!state.IsProfile() || state.online || state.profileTime == 0)
        return;
    const PainterState saved(painter);
    const Rect& band = state.layout.profileLabelBandRect;
    painter.setFont(state.layout.descriptionFont);
    painter.setPen(ToQColor(state.MainChart().axisColor));
    TextOutString(painter, band.left, band.top, ProjectTimeToText(state.project, state.profileTime));
}

void PaintNowMarker(const GraphState& state, QPainter& painter, TimeValue time)
{
    if (!state.Has(GraphDisplayFlag::KeepOnNewFile) || !state.HasTimeAxis() || state.IsPrinting())
        return;
    const PainterState saved(painter);
    painter.setPen(ToQColor(state.look.axisColor));
    const int x = TimeToPixel(state, time);
    for (const GraphScreen& screen : state.ShownScreens()) {
        const Rect& plot = screen.Plot();
        const Rect strip{plot.left + 1, screen.screenRect.top, screen.screenRect.right, plot.top};
        if (strip.IsEmpty())
            continue;
        painter.setClipRect(strip.ToQRect());
        FillRectColor(painter, strip, state.look.backgroundColor);
        for (int offset = -NowMarkerHalfWidth; x <= plot.right && offset <= NowMarkerHalfWidth; ++offset)
            DrawLine(painter, x + offset, strip.top, x, strip.bottom - 1);
    }
}
