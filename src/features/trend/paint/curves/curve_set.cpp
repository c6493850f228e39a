#include "features/trend/paint/curves/curve_set.h"

#include "engine/project/alarms/alarm_colors.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/state/graph_axes.h"
#include "platform/large_pages.h"
#include "toolkit/paint/chart/curve_marks.h"
#include "toolkit/paint/primitives.h"

namespace {

/// `ChannelSettings::marker`
enum class Marker {
    None,
    Cross,
    Square,
    FilledSquare,
    Number,
    InputName,
    Tag,
    Comment
};

void SetSymbol(TrendCurveState& record, const Channel& channel)
{
    const auto marker = static_cast<Marker>(channel.settings.marker);
    if (marker >= Marker::None && marker <= Marker::FilledSquare) {
        record.symbol = static_cast<CurveSymbol>(marker);
        return;
    }
    record.symbolText = marker == Marker::Number      ? QString::number(channel.number)
                        : marker == Marker::InputName ? channel.settings.inputName
                        : marker == Marker::Tag       ? channel.settings.tag
                        : marker == Marker::Comment   ? channel.settings.comment
                                                      : QString();
    record.symbol = record.symbolText.isEmpty() ? CurveSymbol::None : CurveSymbol::Text;
}

/// In time order, as the painter wants them. It looks for some at every scan, so it gets only those that can be in
/// view.
void AddNotes(const GraphState& state, TrendCurveState& record, const Channel& channel)
{
    if (channel.events.empty())
        return;
    const TimeRange shown = VisibleTimes(state);
    const bool all = state.compareMode || !state.HasTimeAxis();
    for (const ChannelEventInfo& event : channel.events) {
        if (all || (event.time >= shown.first && (state.online || event.time <= shown.last))) {
            record.notes.push_back({.text = event.text,
                                    .time = event.time,
                                    .color = event.color,
                                    .placement = static_cast<NotePlacement>(event.symbol)});
        }
    }
    std::ranges::stable_sort(record.notes, {}, &CurveNote::time);
}

Flags<CurveFlag> CurveFlags(const GraphState& state)
{
    Flags<CurveFlag> flags;
    flags.Assign(CurveFlag::SymbolValues, Settings()->display.showValueAtMarkers);
    flags.Assign(CurveFlag::Connect, state.Has(GraphDisplayFlag::ConnectPoints));
    if (state.IsProfile()) {
        flags.Set(CurveFlag::ChannelAxis);
        flags.Assign(CurveFlag::Bars, state.Has(GraphDisplayFlag::ProfileBars));
        flags.Assign(CurveFlag::BarBaseline, state.Has(GraphDisplayFlag::ProfileBaseline));
        flags.Assign(CurveFlag::ReferenceLines, state.Has(GraphDisplayFlag::ProfileLimits));
    }
    return flags;
}

/// Thousands of curves would otherwise wait for the memory of each.
template <typename Element>
void ReserveAtOnce(std::vector<Element>& elements, std::size_t count)
{
    constexpr std::size_t LargeBlock = 2 << 20;
    if (elements.capacity() >= count)
        return;
    elements.reserve(count);
    if (count * sizeof(Element) >= LargeBlock)
        platform::UseLargePages(elements.data(), count * sizeof(Element));
}

} // namespace

void CurveSet::SetBand(const Curve& curve, DAFSide side, std::optional<double> value)
{
    BandTrace& band = curve.record->bands[static_cast<int>(side)];
    const Stroke& stroke = StrokeOf(curve, DAFLevelOf(side));
    band.pen = &stroke.pen;
    band.color = stroke.color;
    band.present = value.has_value();
    band.value = value.value_or(0);
    curve.record->status.Set(CurveStatus::HasBands);
}

CurveSet::CurveSet(GraphState& state)
    : m_state(state), m_flags(CurveFlags(state)), m_markerDistance(state.markerSpacing * state.layout.charWidthMax),
      m_halfInterval(state.project.settings.interval.seconds / 2)
{
    for (GraphScreen& screen : state.ShownScreens())
        m_charts.push_back(&screen.chart);
    m_paint.rowHeight = state.MainChart().layout.label.height;
    m_paint.symbolSize = state.layout.pixelsPerInchY;
    m_paint.keepNoteBoxes = state.layout.target != GraphTarget::Window;
    m_paint.selectChartClip = true;
    m_paint.growing = state.online;
    m_paint.barBackgroundColor = state.look.axisColor;

    state.curveRecords.assign(state.project.channels.Count(), nullptr);
    state.curveMemory.clear();
    ReserveAtOnce(state.curveMemory, state.curveRecords.size());
    ReserveAtOnce(m_curves, state.curveRecords.size());
    for (const Channel& channel : state.project.channels)
        AddCurve(channel);
    for (const Curve& curve : m_curves)
        curve.Use(curve.normal);
    if (!m_curves.empty())
        state.compareLegendColor = m_curves.front().normal.color;
    if (state.IsXY() && state.project.channels.Find(state.xAxisChannel))
        m_positions.push_back(state.xAxisChannel - 1);
}

CurveSet::Step::Step(CurveSet& curves, QPainter& painter) : m_curves(curves)
{
    curves.m_device = &painter;
    if (curves.m_painter)
        curves.m_painter->GoOn(painter);
}

CurveSet::Step::~Step()
{
    if (m_curves.m_painter)
        m_curves.m_painter->Pause();
    m_curves.m_device = nullptr;
}

TrendCurvePainter& CurveSet::Painter()
{
    if (m_painter)
        return *m_painter;
    if (!m_pixels && !m_state.IsProfile() && CurvePixels::Suits(*m_device))
        TakePixels();
    return m_painter.emplace(*m_device, m_charts, m_paint, m_records, m_pixels.get());
}

void CurveSet::TakePixels()
{
    const QSize size(m_device->device()->width(), m_device->device()->height());
    std::shared_ptr<CurvePixels>& kept = m_state.curvePixels;
    if (kept && kept.use_count() == 1 && kept->Size() == size)
        kept->Clear();
    else
        kept = std::make_shared<CurvePixels>(size);
    m_pixels = kept;
}

void CurveSet::FinishFile()
{
    Finish();
    m_pixels.reset();
}

void CurveSet::AddCurve(const Channel& channel)
{
    TrendCurveState* const record = &m_state.curveMemory.emplace_back();
    for (int chart = 0; chart < std::ssize(m_charts); ++chart) {
        record->axis[chart] = FindAxisNode(*m_charts[chart], channel.number);
        record->chartsShown[chart] = record->axis[chart] && record->axis[chart]->drawn;
    }
    if (record->chartsShown.none()) {
        m_state.curveMemory.pop_back();
        return;
    }

    Curve& curve = m_curves.emplace_back();
    curve.position = channel.number - 1;
    curve.record = record;
    const TrendChannelDisplayInfo style = ChannelStyle(m_state, channel);
    std::optional<Stroke>& stroke = m_strokes[{style.color, channel.settings.lineWidth, style.lineType}];
    if (!stroke)
        stroke = MakeStroke(style.color, channel.settings.lineWidth, style.lineType);
    curve.normal = *stroke;
    if (m_state.markerSpacing > 0)
        SetSymbol(*record, channel);
    m_paint.labelledCurves += record->symbol != CurveSymbol::None;
    record->symbolColor = m_state.MainChart().PrintColor(style.secondColor);
    record->unitText = channel.settings.unit;
    record->decimals = channel.settings.decimals;
    record->valueFormat = GetFormatFlags(channel);
    record->ownBarColor = m_state.profileOwnColors;
    AddNotes(m_state, *record, channel);

    m_positions.push_back(curve.position);
    m_records.push_back(curve.record);
    m_state.curveRecords[curve.position] = record;
}

/// Like the normal one but for its colour. Of thousands of curves, few are ever in alarm.
const CurveSet::Stroke& CurveSet::AddLevelStroke(const Curve& curve, int level)
{
    const Channel* const channel = m_state.project.channels.Find(curve.position + 1);
    if (!channel)
        return curve.normal;
    const Color color = m_state.MainChart().PrintColor(LevelColor(*channel, level));
    const QPen& normal = curve.normal.pen;
    // No alarm is hidden by the values around it.
    curve.levels[level] =
        &m_levelStrokes.emplace_back(Stroke{QPen(ToQColor(color), normal.width(), normal.style()), color, level + 1});
    return *curve.levels[level];
}

CurveSet::Stroke CurveSet::MakeStroke(Color color, int lineWidth, int lineType) const
{
    constexpr std::array Styles{Qt::SolidLine, Qt::DashLine, Qt::DotLine, Qt::DashDotLine, Qt::DashDotDotLine};
    const Color adjusted = m_state.MainChart().PrintColor(color);
    const int width = qRound((lineWidth > 0 ? lineWidth : m_state.look.lineWidth) * m_state.layout.printScale);
    const Qt::PenStyle style = Styles.at(lineType);
    return {QPen(ToQColor(adjusted), std::max(width, 1), style), adjusted};
}

void CurveSet::DrawScan(double x, TimeValue time, bool join)
{
    m_paint.xValue = x;
    m_paint.noteWindowStart = m_begun ? m_paint.noteWindowEnd : time - m_halfInterval;
    m_paint.noteWindowEnd = time + m_halfInterval;
    Flags<CurveFlag> flags = m_flags;
    if (!(std::exchange(m_begun, true) && join))
        flags.Clear(CurveFlag::Connect);
    Painter().DrawTrendCurves(m_markerDistance, flags);
}

void CurveSet::PassScans(double x, int count)
{
    m_paint.xValue = x;
    Painter().PassSamples(count);
}

void CurveSet::SetReferenceLines(const Curve& curve, TimeValue time)
{
    const CProject& project = m_state.project;
    const Channel& channel = project.channels[curve.position];
    const RecordedContext recorded{.time = time};
    const std::scoped_lock lock(project.history.lock);
    curve.record->references.clear();
    for (int level = 0; level < StandardLevelCount; ++level) {
        const AlarmLevelSettings& settings = channel.settings.levels[level];
        if (!settings.enabled || !AlarmTypeTakesValue(settings.type))
            continue;
        if (const AlarmValue limit = GetAlarmLimitValue(project, channel, level, m_state.online ? nullptr : &recorded);
            limit.valid)
            curve.record->references.push_back({limit.value, StrokeOf(curve, level).color});
    }
}

void CurveSet::DrawProfile(TimeValue time, std::optional<float> reference)
{
    m_state.profileTime = time;
    m_paint.xValue = m_state.MainChart().x.minimum;
    m_paint.noteWindowStart = time - m_halfInterval;
    m_paint.noteWindowEnd = time + m_halfInterval;
    m_paint.barBaseline = reference.value_or(m_state.profileReference);
    if (m_flags.Has(CurveFlag::ReferenceLines)) {
        for (const Curve& curve : m_curves)
            SetReferenceLines(curve, time);
    }
    Painter().DrawTrendCurves(m_markerDistance, m_flags);
    Finish();
}

void CurveSet::Restart()
{
    m_begun = false;
    m_paint.labelsStarted.reset();
    for (TrendCurveState* record : m_records) {
        record->lastSymbol = {};
        record->bands = {};
    }
}

void CurveSet::Scroll(QPainter& painter, int pixels)
{
    if (m_pixels)
        m_pixels->Scroll(pixels);
    const auto moved = [pixels](int x) { return std::max(x - pixels, -OffPlotPixels); };
    m_paint.lastX = moved(m_paint.lastX);
    for (int chart = 0; chart < std::ssize(m_charts); ++chart) {
        const PainterState saved(painter);
        const Rect& plot = m_charts[chart]->layout.plotRect;
        // Only the part that was missing, lest the rest be drawn twice.
        painter.setClipRect(Rect{plot.right + 1 - pixels, plot.top, plot.right + 1, plot.bottom}.ToQRect());
        for (TrendCurveState* record : m_records) {
            PlacedSymbol& symbol = record->lastSymbol[chart];
            symbol.x = moved(symbol.x);
            if (record->symbol != CurveSymbol::None && symbol.x >= plot.left && symbol.y > -OffPlotPixels)
                DrawCurveSymbol(painter, {symbol.x, symbol.y}, *record, m_paint.symbolSize, symbol.value,
                                m_flags.Has(CurveFlag::SymbolValues));
        }
    }
    for (TrendCurveState* record : m_records) {
        for (CurveNote& note : record->notes)
            note.box = note.box.Translated(-pixels, 0);
    }
}
