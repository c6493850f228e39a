#include "features/trend/paint/curves/curve_source.h"

#include "common/numbers/numeric.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/project/model/state/event_state.h"
#include "engine/project/recording/reading/clock_set_back.h"
#include "engine/project/scan/history_buffers.h"
#include "features/trend/paint/charts/overlays.h"
#include "features/trend/paint/charts/x_range.h"
#include "features/trend/paint/curves/curve_set.h"
#include "features/trend/paint/state/data_sources.h"
#include "features/trend/paint/state/graph_axes.h"
#include "toolkit/paint/primitives.h"

#include <QImage>

namespace {

/// On a relative axis, scans further before the origin belong to an earlier file.
constexpr int IntervalsBeforeOrigin = 10;
constexpr int ValuesPerClockCheck = 1 << 15;

/// The scans that a ring held at one time, from the last before the time that was asked for.
struct KnownScans {
    HistoryCursor start;
    std::int64_t setBack = 0; ///< the last at which the clock was set back
    std::int64_t end = 0;
};

KnownScans FindScansSince(const CProject& project, int ringIndex, TimeValue time, bool acrossSetBacks = true)
{
    const std::scoped_lock lock(project.history.lock);
    const ScanHistoryBuffer& ring = project.history.rings[ringIndex];
    const std::int64_t oldest = std::max<std::int64_t>(ring.scansWritten - ring.capacity, 0);
    std::int64_t scan = std::max(ring.scansWritten - 1, oldest);
    std::int64_t setBack = 0;
    auto slot = static_cast<int>(scan % std::max(ring.capacity, 1));
    std::int64_t start = scan;
    // An earlier pass through the same time lies before scans that are too early.
    const TimeValue earliest = acrossSetBacks ? time - RepeatedSeconds : time;
    for (; scan > oldest && ring.times[slot] >= earliest; --scan) {
        const int earlier = (slot == 0 ? ring.capacity : slot) - 1;
        const bool isSetBack = ring.times[earlier] > ring.times[slot];
        if (isSetBack && !acrossSetBacks)
            break;
        setBack = isSetBack ? std::max(setBack, scan) : setBack;
        if (ring.times[slot] >= time)
            start = scan - 1;
        slot = earlier;
    }
    return {{ring.generation, start}, setBack, ring.scansWritten};
}

/// Only divisions that are all alike can be scrolled.
bool CanScroll(const XCross& chart)
{
    const bool calendar = chart.x.mode.Has(XAxisMode::Time) && chart.xScale.timeUnit >= AxisTimeUnit::SeveralDays;
    return !calendar && chart.layout.plotWidth % chart.x.divisions == 0 && chart.layout.axesShown > 0;
}

/// In place: in a large window, the memory for a copy takes far longer to come than to fill.
void MoveToLeft(QImage& image, QRect target, int pixels)
{
    const QRect inside = target & image.rect().adjusted(0, 0, -pixels, 0);
    auto* const bits = reinterpret_cast<QRgb*>(image.bits());
    for (int y = inside.top(); y <= inside.bottom(); ++y) {
        QRgb* const row = bits + static_cast<std::size_t>(y) * image.width();
        std::copy_n(row + inside.left() + pixels, inside.width(), row + inside.left());
    }
}

class OnlineSource : public CurveSource {
public:
    explicit OnlineSource(GraphState& state)
        : m_state(state), m_project(state.project), m_curves(state), m_ring(GetRingExtent(state)),
          m_origin(AxisOrigin(state)), m_withBands(state.Has(GraphDisplayFlag::DAFLimits) && !state.longTerm),
          m_known(FindScansSince(m_project, m_ring.ring, state.HasTimeAxis() ? VisibleTimes(state).first : 0,
                                 !HasMovedOrigin())),
          m_cursor(m_known.start), m_eventCount(EventCount())
    {
        // Without positions the copy would take every channel.
        m_positions = m_curves.Positions().empty() ? std::vector{0} : m_curves.Positions();
    }

    Result Draw(QPainter& painter, Clock::time_point deadline) override
    {
        const CurveSet::Step step(m_curves, painter);
        if (m_state.IsProfile())
            return DrawProfile();
        if (!FollowOrigin())
            return Result::NeedsRedraw;
        bool drawn = false;
        do {
            if (m_nextCopied == m_scans.Count()) {
                CopyScans();
                // A redraw that begins at the oldest scan of a full ring is overtaken as a matter of course.
                if (m_scans.restarted && m_live && m_lastTime != 0)
                    return StartAnew();
                if (m_scans.restarted)
                    m_curves.Restart();
            }
            drawn |= m_scans.Count() > 0;
            if (!DrawScans(painter, deadline))
                return Result::NeedsRedraw;
        } while (HasMore() && Clock::now() < deadline);
        if (HasMore())
            return Result::More;
        m_curves.Finish();
        return DrawOverlays(painter, drawn) ? Result::Done : Result::Unchanged;
    }

    void SkipToEnd() override
    {
        m_cursor = FindScansSince(m_project, m_ring.ring, HUGE_VAL).start;
        m_nextCopied = m_scans.Count();
        m_curves.Restart();
    }

    int Progress() const override
    {
        const std::scoped_lock lock(m_project.history.lock);
        const std::int64_t total = m_project.history.rings[m_ring.ring].scansWritten - m_known.start.nextScan;
        const std::int64_t done = m_cursor.nextScan - m_known.start.nextScan;
        return total > 0 ? std::clamp<std::int64_t>(100 * done / total, 0, 100) : 100;
    }

private:
    std::size_t EventCount() const
    {
        const std::scoped_lock lock(m_project.events.lock);
        return m_project.events.log.size();
    }

    /// A new measurement or file moves the origin of a relative axis. False when the picture must be cleared.
    bool FollowOrigin()
    {
        const TimeValue origin = AxisOrigin(m_state);
        if (std::exchange(m_origin, origin) == origin || m_state.displayType == DisplayType::AbsoluteTime ||
            m_state.IsXY())
            return true;
        m_state.startTime = origin;
        m_curves.FinishFile();
        m_curves.Restart();
        m_beyondEnd = false;
        const double firstDivision = TimeToAxis(m_state, origin) + m_state.MainChart().xScale.step;
        if (m_state.Has(GraphDisplayFlag::KeepOnNewFile) && VisibleRange(m_state).start < firstDivision)
            return true;
        RestartRelativeAxis(m_state);
        return false;
    }

    /// The ring was emptied or has overtaken the reader, or the clock was set back.
    Result StartAnew()
    {
        if (FollowsNewScans(m_state) && GetRingExtent(m_state).lastTime < VisibleTimes(m_state).first)
            RestartRelativeAxis(m_state);
        return Result::NeedsRedraw;
    }

    bool HasMore() const { return (m_nextCopied < m_scans.Count() || m_scans.more) && !m_beyondEnd; }

    void CopyScans()
    {
        m_nextCopied = 0;
        const std::scoped_lock lock(m_project.history.lock);
        CopyScansSince(m_project, m_ring.ring, m_cursor, m_scans, m_positions);
        if (!m_withBands)
            return;
        const DAFState& daf = m_project.daf;
        const auto capacity = static_cast<std::size_t>(m_project.history.rings[m_ring.ring].capacity);
        m_bandRow = static_cast<std::size_t>(daf.channelCount) * DAFSideCount * ValueSlotSize;
        if (daf.bands.size() < capacity * m_bandRow)
            m_bandRow = 0;
        m_bands.clear();
        for (std::int64_t scan = m_cursor.nextScan - m_scans.Count(); scan < m_cursor.nextScan; ++scan) {
            const std::uint8_t* row = daf.bands.data() + scan % capacity * m_bandRow;
            m_bands.insert(m_bands.end(), row, row + m_bandRow);
        }
    }

    void SetBands(const CurveSet::Curve& curve, int scan)
    {
        const ChannelRunState& run = m_project.channels[curve.position].run;
        for (const DAFSide side : {DAFSide::Upper, DAFSide::Lower}) {
            const std::size_t offset = (run.dafSlot * DAFSideCount + static_cast<int>(side)) * ValueSlotSize;
            if (!run.inDAF || offset >= m_bandRow)
                return;
            const ScanChannelInfo band = LoadValueSlot(&m_bands[scan * m_bandRow + offset]);
            m_curves.SetBand(curve, side, band.IsValid() ? std::optional<double>(band.value) : std::nullopt);
        }
    }

    void SetValue(const CurveSet::Curve& curve, ScanChannelInfo value)
    {
        const int level = value.AlarmLevel();
        const bool inAlarm = level >= 0 && level < AlarmLevelCount && !m_state.Has(GraphDisplayFlag::DAFLimits);
        curve.SetValue(value.value, value.status);
        curve.Use(m_curves.StrokeOf(curve, inAlarm ? level : -1));
    }

    void DrawScan(int scan, double x)
    {
        const std::span<const CurveSet::Curve> curves = m_curves.Curves();
        for (int index = 0; index < std::ssize(curves); ++index) {
            SetValue(curves[index], m_scans.Value(scan, index));
            if (m_bandRow > 0)
                SetBands(curves[index], scan);
        }
        const TimeValue time = m_scans.times[scan];
        const bool afterBreak =
            Flags<BlockFlag>::FromRaw(m_scans.flags[scan]).HasAny({BlockFlag::SectionStart, BlockFlag::PauseEnd});
        m_curves.DrawScan(x, time, !afterBreak && time >= m_lastTime);
        m_lastTime = time;
    }

    /// The start of a relative axis lies before the scans that were made until the clock was set back.
    bool HasMovedOrigin() const
    {
        return m_state.HasTimeAxis() && m_state.displayType != DisplayType::AbsoluteTime &&
               m_origin < LiveCurveStart(m_project);
    }

    /// The axis was set up for the scans known then. To ask for a redraw for one of those would never end. Where it
    /// stands still, scans from before the clock was set back are followed by earlier ones.
    bool MayLieBeyondEnd(int copiedScan) const
    {
        const std::int64_t scan = m_cursor.nextScan - m_scans.Count() + copiedScan;
        return !m_live && scan < (FollowsNewScans(m_state) ? m_known.end : m_known.setBack);
    }

    /// Of the scans that were copied, until the time is up. False when the axis cannot follow them.
    bool DrawScans(QPainter& painter, Clock::time_point deadline)
    {
        const bool relative = m_state.displayType != DisplayType::AbsoluteTime;
        const int scansPerCheck = ValuesPerClockCheck / std::max(m_scans.channelCount, 1) + 1;
        const int first = m_nextCopied;
        while (m_nextCopied < m_scans.Count()) {
            const int drawn = m_nextCopied - first;
            if (drawn > 0 && drawn % scansPerCheck == 0 && Clock::now() >= deadline)
                return true;
            const int scan = m_nextCopied++;
            if (m_state.IsXY()) {
                if (const ScanChannelInfo x = m_scans.Value(scan, m_scans.channelCount - 1); x.IsValid())
                    DrawScan(scan, x.value);
                continue;
            }
            const TimeValue time = m_scans.times[scan];
            const double x = TimeToAxis(m_state, time, m_origin);
            if (m_beyondEnd || (relative && time < m_origin - IntervalsBeforeOrigin * m_ring.interval))
                continue;
            if (m_live && time < m_lastTime && x < VisibleRange(m_state).start && FollowsNewScans(m_state)) {
                StartAnew();
                return false;
            }
            if (x > m_state.MainChart().x.maximum && !MayLieBeyondEnd(scan)) {
                m_curves.Finish();
                m_beyondEnd = !FollowsNewScans(m_state);
                if (!m_beyondEnd && !Scroll(painter, DivisionsToReach(m_state, x)))
                    return false;
            }
            DrawScan(scan, x);
        }
        return true;
    }

    /// False when the picture cannot be kept.
    bool Scroll(QPainter& painter, double wanted)
    {
        const XCross& main = m_state.MainChart();
        const QPaintDevice& device = *painter.device();
        if (!CanScroll(main) || wanted >= main.x.divisions || device.devType() != QInternal::Image ||
            device.devicePixelRatioF() != 1)
            return false;
        const int count = TruncateToInt(wanted);
        const int divisions = main.x.divisions;
        const int pixels = count * main.layout.plotWidth / divisions;
        const AxisRange before = VisibleRange(m_state);
        const double shift = count * main.xScale.step;
        for (GraphScreen& screen : m_state.ShownScreens())
            ScrollScreen(painter, screen, count, pixels);

        const AxisRange after = VisibleRange(m_state);
        const double slip = std::abs(after.start - before.start - shift) + std::abs(after.end - before.end - shift);
        if (main.x.divisions != divisions || slip > main.xScale.unitsPerPixel / 2)
            return false;
        PaintReferenceLines(m_state, painter);
        m_curves.Scroll(painter, pixels);
        m_scrolled = true;
        return true;
    }

    static void ScrollScreen(QPainter& painter, GraphScreen& screen, int count, int pixels)
    {
        XCross& chart = screen.chart;
        const Rect area = *chart.clip;
        const QRect kept = Rect{area.left + 1, area.top, area.right - pixels, area.bottom}.ToQRect();
        MoveToLeft(*static_cast<QImage*>(painter.device()), kept, pixels);

        const PainterState saved(painter);
        painter.setClipRegion(QRegion(painter.viewport()) - kept);
        const int bottom = chart.HasOwnXAxis() ? chart.outerRect.bottom : area.bottom;
        FillRectColor(painter, {area.left, area.top, chart.outerRect.right, bottom}, chart.backgroundColor);
        chart.ScrollDivisions(painter, count);
        screen.exposedLeft = area.right - pixels;
    }

    /// True when anything has changed.
    bool DrawOverlays(QPainter& painter, bool newScans)
    {
        const bool first = !std::exchange(m_live, true);
        const std::size_t eventCount = EventCount();
        const bool newEvents = std::exchange(m_eventCount, eventCount) != eventCount;
        const bool scrolled = std::exchange(m_scrolled, false);
        if (m_withBands && (first || scrolled))
            PaintDAFBandsAhead(m_state, painter, m_lastTime);
        if (first || scrolled || newEvents)
            PaintEventMarks(m_state, painter);
        if (first || newScans) {
            PaintAlarmRanges(m_state, painter);
            PaintNowMarker(m_state, painter, m_lastTime);
        }
        for (GraphScreen& screen : m_state.ShownScreens())
            screen.exposedLeft = 0;
        return first || newEvents || newScans;
    }

    Result DrawProfile()
    {
        std::unique_lock lock(m_project.history.lock);
        const ScanHistoryBuffer& ring = m_project.history.rings[m_ring.ring];
        const bool changed = m_cursor.generation != ring.generation || m_cursor.nextScan != ring.scansWritten;
        if (std::exchange(m_live, true))
            return changed ? Result::NeedsRedraw : Result::Unchanged;
        m_cursor = {ring.generation, ring.scansWritten};
        const std::optional<HistoryScans> newest = CopyNewestScan(m_project, m_ring.ring);
        lock.unlock();
        if (!newest || newest->channelCount != m_state.channelCount)
            return Result::Done;

        for (const CurveSet::Curve& curve : m_curves.Curves())
            SetValue(curve, newest->Value(0, curve.position));
        std::optional<float> reference;
        if (const int number = m_state.profileReferenceChannel;
            number >= 1 && number <= m_state.channelCount && newest->Value(0, number - 1).IsValid())
            reference = newest->Value(0, number - 1).value;
        m_curves.DrawProfile(newest->times.front(), reference);
        return Result::Done;
    }

    GraphState& m_state;
    CProject& m_project;
    CurveSet m_curves;
    const RingExtent m_ring; ///< as it was at the start
    TimeValue m_origin;
    const bool m_withBands;
    const KnownScans m_known;
    HistoryCursor m_cursor;
    std::size_t m_eventCount;
    std::vector<int> m_positions;

    HistoryScans m_scans;
    int m_nextCopied = 0;              ///< of them, to be drawn
    std::vector<std::uint8_t> m_bands; ///< of the same scans
    std::size_t m_bandRow = 0;

    TimeValue m_lastTime = 0;
    bool m_live = false;      ///< what the ring held at the start has been drawn
    bool m_beyondEnd = false; ///< of an axis that stands still
    bool m_scrolled = false;
};

} // namespace

std::unique_ptr<CurveSource> MakeOnlineSource(GraphState& state)
{
    return std::make_unique<OnlineSource>(state);
}
