#include "toolkit/paint/chart/trend_curve_painter.h"

#include "toolkit/paint/chart/curve_marks.h"
#include "toolkit/paint/chart/x_cross.h"
#include "toolkit/paint/primitives.h"

#include <QPaintEngine>

#include <algorithm>
#include <cmath>

namespace {

// Bound the memory, whatever the length of the data.
constexpr std::size_t MostPoints = 1 << 18;
constexpr std::size_t MostMarks = 1 << 12;
/// Of a picture that is drawn in steps. It bounds their length.
constexpr std::size_t MostPointsOfStep = 1 << 15;
constexpr int FarthestRight = 1 << 20;
constexpr int NarrowestShadedBar = 6;
constexpr int BarHighlight = 50;

TraceBatch::Style StyleOf(const TrendCurveState& curve)
{
    return {curve.pen, curve.color, curve.layer};
}

/// A band lies below its curve.
TraceBatch::Style StyleOf(const BandTrace& band)
{
    return {band.pen, band.color, -1};
}

bool Connects(Flags<CurveFlag> flags, const TrendCurveState& curve)
{
    return flags.Has(CurveFlag::Connect) && curve.previousStatus.Has(CurveStatus::Valid);
}

/// Those of the current sample. There may be thousands, so it counts on their order.
std::span<CurveNote> NotesInWindow(TrendCurveState& curve, const TrendPaintState& state)
{
    if (curve.notes.empty()) [[likely]]
        return {};
    const auto first = std::ranges::lower_bound(curve.notes, state.noteWindowStart, {}, &CurveNote::time);
    auto end = first;
    while (end != curve.notes.end() && end->time <= state.noteWindowEnd)
        ++end;
    return {first, end};
}

} // namespace

TrendCurvePainter::TrendCurvePainter(QPainter& painter, std::span<XCross* const> charts, TrendPaintState& state,
                                     std::span<TrendCurveState* const> curves, CurvePixels* pixels)
    : m_painter(&painter), m_pixels(pixels), m_charts(charts.begin(), charts.end()), m_state(state)
{
    m_charts.resize(std::min<std::size_t>(m_charts.size(), MaxTrendCharts));
    // They must stay where they are.
    m_curves.reserve(curves.size());
    m_traces.reserve(curves.size() * m_charts.size());
    PerChart<int> rows{};
    for (TrendCurveState* curveState : curves) {
        if (!curveState)
            continue;
        Curve& curve = m_curves.emplace_back(Curve{.state = curveState});
        const std::size_t firstTrace = m_traces.size();
        for (int chart = 0; chart < std::ssize(m_charts); ++chart) {
            const XCrossMarker* axis = curveState->axis[chart];
            if (!axis || !curveState->chartsShown[chart])
                continue;
            const bool stacked = m_charts[chart]->stacked.enabled;
            const Rect& plot = m_charts[chart]->layout.plotRect;
            CurveScale scale{
                chart,      axis->IsLogarithmic() && !stacked, axis->axisMaximum, axis->unitsPerPixel, plot.top,
                plot.bottom};
            if (stacked)
                PlaceRow(scale, rows[chart]++);
            m_traces.push_back({scale, {}});
            curve.anyStacked |= stacked;
            curve.anyLogarithmic |= m_traces.back().logarithmic;
        }
        curve.traces = std::span(m_traces).subspan(firstTrace);
    }
}

TrendCurvePainter::~TrendCurvePainter()
{
    if (m_painter)
        Flush();
}

int TrendCurvePainter::PixelOf(double xOffset) const
{
    const XCross& chart = *m_charts.front();
    const double pixel = xOffset / chart.xScale.unitsPerPixel + chart.layout.plotLeft;
    const int shift = chart.flags.Has(ChartFlag::ExtraDivision) ? chart.layout.plotWidth / chart.x.divisions / 2 : 0;
    return static_cast<int>(CurveScale::Bounded(pixel, -OffPlotPixels, FarthestRight)) + shift;
}

inline void TrendCurvePainter::AddPoint(Sample& sample, TrendCurveState& curve, Trace& trace, double value)
{
    const bool onChannelAxis = sample.flags.Has(CurveFlag::ChannelAxis) && !sample.flags.Has(CurveFlag::CommonValue);
    QPoint at;
    if (trace.steps) {
        if (trace.isOutOfView)
            return;
        at = AddStep(sample, curve, trace, value);
    } else if (onChannelAxis && sample.inRange) {
        at = AddProfilePoint(sample, curve, trace, trace.YOf(value));
    } else {
        at = {sample.x, trace.YOf(value)};
        const QPoint last(m_state.lastX, curve.lastY[trace.chart]);
        if (!Connects(sample.flags, curve))
            trace.batch.AddDot(StyleOf(curve), at);
        else if (last != at)
            trace.batch.AddLine(StyleOf(curve), last, at);
    }
    curve.lastY[trace.chart] = at.y();
    if (m_state.labelledCurves > 0 && curve.symbol != CurveSymbol::None)
        AddSymbol(sample, curve, trace.chart, at, static_cast<float>(value));
    if (!curve.notes.empty())
        AddNotes(curve, trace.chart, at);
}

inline bool TrendCurvePainter::ExtendColumn(Curve& entry)
{
    const TrendCurveState& curve = *entry.state;
    Column& column = entry.column;
    const double value = curve.value;
    if (!column.open || curve.status != CurveStatus::Valid || column.style != StyleOf(curve) || std::isnan(value) ||
        (entry.anyLogarithmic && value <= 0))
        return false;
    column.lowest = std::min(column.lowest, value);
    column.highest = std::max(column.highest, value);
    column.last = value;
    column.filled = true;
    return true;
}

void TrendCurvePainter::CloseColumn(Curve& entry)
{
    Column& column = entry.column;
    column.open = false;
    if (!std::exchange(column.filled, false))
        return;
    for (Trace& trace : entry.traces) {
        const QPoint top(m_state.lastX, trace.YOf(column.highest));
        const QPoint bottom(m_state.lastX, trace.YOf(column.lowest));
        if (top != bottom)
            trace.batch.AddLine(column.style, top, bottom);
        entry.state->lastY[trace.chart] = trace.YOf(column.last);
    }
}

/// Without what the axes cannot show.
Flags<CurveStatus> TrendCurvePainter::StatusOf(const Curve& curve, double value)
{
    Flags<CurveStatus> status = curve.state->status;
    if (std::isnan(value) || (curve.anyLogarithmic && value <= 0))
        status.Clear(CurveStatus::Valid);
    return status;
}

void TrendCurvePainter::AddSample(Sample& sample, Curve& entry, float commonValue)
{
    CloseColumn(entry);
    TrendCurveState& curve = *entry.state;
    if (curve.status.Has(CurveStatus::NotShown))
        return;
    const double value = sample.flags.Has(CurveFlag::CommonValue) ? commonValue : curve.value;
    const Flags<CurveStatus> status = StatusOf(entry, value);
    const bool drawn = status.Has(CurveStatus::Valid) && !status.Has(CurveStatus::Suppressed);
    for (Trace& trace : entry.traces) {
        if (drawn)
            AddPoint(sample, curve, trace, value);
    }
    curve.previousStatus = status;
    if (status.Has(CurveStatus::HasBands))
        AddBands(sample, entry);
    if (status == CurveStatus::Valid && !entry.anyStacked)
        entry.column = {.open = true, .style = StyleOf(curve), .lowest = value, .highest = value};
}

void TrendCurvePainter::DrawTrendCurves(int labelInterval, Flags<CurveFlag> flags, float commonValue)
{
    if (m_charts.empty())
        return;
    const double xOffset = m_state.xValue - m_charts.front()->x.minimum;
    Sample sample{PixelOf(xOffset), xOffset >= 0, labelInterval, flags};
    const bool sameColumn = sample.x == m_state.lastX && flags.Has(CurveFlag::Connect) &&
                            !flags.HasAny({CurveFlag::CommonValue, CurveFlag::ChannelAxis});
    for (Curve& curve : m_curves) {
        if (!sameColumn || !NotesInWindow(*curve.state, m_state).empty() || !ExtendColumn(curve))
            AddSample(sample, curve, commonValue);
    }
    if (flags.Has({CurveFlag::Bars, CurveFlag::BarBaseline}))
        DrawBaselines(sample);
    m_state.previousXOffset = xOffset;
    m_state.lastX = sample.x;
    CountSamples(1);
}

void TrendCurvePainter::CountSamples(std::size_t count)
{
    m_complete = false;
    m_gathered += count;
    if (m_gathered * m_curves.size() >= (m_pixels ? MostPointsOfStep : MostPoints))
        DrawGathered(false);
}

std::int64_t TrendCurvePainter::MostSamples(std::size_t curveCount)
{
    const std::size_t curves = std::max<std::size_t>(curveCount, 1);
    return static_cast<std::int64_t>((MostPoints + curves - 1) / curves);
}

int TrendCurvePainter::ColumnOf(double xValue) const
{
    return PixelOf(xValue - m_charts.front()->x.minimum);
}

std::vector<CurveScale> TrendCurvePainter::ScalesOf(std::size_t curve) const
{
    return {m_curves[curve].traces.begin(), m_curves[curve].traces.end()};
}

QSize TrendCurvePainter::ImageFor(std::size_t curve) const
{
    return StyleOf(*m_curves[curve].state).HasThinPen() && CurvePixels::Suits(*m_painter)
               ? QSize(m_painter->device()->width(), m_painter->device()->height())
               : QSize();
}

void TrendCurvePainter::AddLines(std::size_t curve, std::size_t scale, std::span<const QLine> lines)
{
    CloseColumn(m_curves[curve]);
    m_curves[curve].traces[scale].batch.AddLines(StyleOf(*m_curves[curve].state), lines);
}

void TrendCurvePainter::AddRuns(std::size_t curve, std::size_t scale, std::span<const QLine> runs)
{
    CloseColumn(m_curves[curve]);
    m_curves[curve].traces[scale].batch.AddRuns(StyleOf(*m_curves[curve].state), runs);
}

void TrendCurvePainter::AddDots(std::size_t curve, std::size_t scale, std::span<const QLine> rows)
{
    CloseColumn(m_curves[curve]);
    m_curves[curve].traces[scale].batch.AddDots(StyleOf(*m_curves[curve].state), rows);
}

void TrendCurvePainter::PassSamples(std::size_t count)
{
    for (Curve& curve : m_curves) {
        CloseColumn(curve);
        curve.state->previousStatus = StatusOf(curve, curve.state->value);
        for (const Trace& trace : curve.traces)
            curve.state->lastY[trace.chart] = trace.YOf(curve.state->value);
    }
    m_state.lastX = ColumnOf(m_state.xValue);
    CountSamples(count);
}

/// The curves of a stacked chart lie below one another.
void TrendCurvePainter::PlaceRow(CurveScale& scale, int row) const
{
    const StackedRows& rows = m_charts[scale.chart]->stacked;
    const int margin = m_state.rowHeight / 5;
    const int shown = row - rows.firstLegendEntry;
    const int top = scale.plotTop + shown * m_state.rowHeight;
    scale.isOutOfView = shown < 0 || shown >= rows.legendLines;
    scale.steps = {top + m_state.rowHeight - margin, top + margin};
}

QPoint TrendCurvePainter::AddStep(const Sample& sample, TrendCurveState& curve, Trace& trace, double value)
{
    const QPoint at(sample.x, trace.YOf(value));
    const QPoint last(m_state.lastX, curve.lastY[trace.chart]);
    const QPoint corner(at.x(), last.y());
    if (!Connects(sample.flags, curve)) {
        trace.batch.AddDot(StyleOf(curve), at);
        return at;
    }
    if (last != corner)
        trace.batch.AddLine(StyleOf(curve), last, corner);
    if (corner != at)
        trace.batch.AddLine(StyleOf(curve), corner, at);
    return at;
}

QPoint TrendCurvePainter::AddProfilePoint(Sample& sample, TrendCurveState& curve, Trace& trace, int y)
{
    const QPoint at(PixelOf(curve.axis[trace.chart]->channelNumber - m_charts.front()->x.minimum), y);
    if (sample.flags.Has(CurveFlag::Bars)) {
        DrawBar(sample, curve, trace, at);
        return at;
    }
    const std::optional<QPoint> previous = std::exchange(sample.charts[trace.chart].lastProfilePoint, at);
    m_profile.push_back(
        {trace.chart, StyleOf(curve), at, sample.flags.Has(CurveFlag::Connect) ? previous : std::nullopt});
    return at;
}

void TrendCurvePainter::DrawBar(Sample& sample, const TrendCurveState& curve, const Trace& trace, QPoint at)
{
    const XCross& first = *m_charts.front();
    const int width = static_cast<int>(first.layout.plotWidth / std::max(first.x.maximum - first.x.minimum + 1, 1.0));
    int base = trace.plotBottom;
    if (sample.flags.Has(CurveFlag::BarBaseline)) {
        base = trace.YOf(m_state.barBaseline);
        sample.charts[trace.chart].baselineY = base;
    }
    const Rect bar{at.x(), std::min(at.y(), base), at.x() + std::max(width, 1), std::max(at.y(), base)};
    const Color color = curve.ownBarColor ? curve.color : m_state.barBackgroundColor;

    const PainterState state(*m_painter);
    ClipTo(*m_painter, trace.chart);
    if (width < NarrowestShadedBar)
        FillRectColor(*m_painter, bar, color);
    else
        FillGradientRect(*m_painter, bar, color, AdjustColor(color, BarHighlight, BarHighlight, BarHighlight),
                         Qt::Horizontal);
    if (!sample.flags.Has(CurveFlag::ReferenceLines))
        return;
    for (const ReferenceLine& reference : curve.references) {
        if (!reference.value)
            continue;
        const int y = trace.YOf(*reference.value);
        FillRectColor(*m_painter, {bar.left, y, bar.right, y + 1}, reference.color);
    }
}

void TrendCurvePainter::DrawProfilePoint(const ProfilePoint& point)
{
    const QPen color(ToQColor(point.style.color));
    if (point.previous) {
        // Downwards, like all runs: a broken pen would show.
        const bool upwards = point.previous->x() == point.at.x() && point.previous->y() > point.at.y();
        m_painter->setPen(point.style.pen ? *point.style.pen : color);
        m_painter->drawLine(upwards ? point.at : *point.previous, upwards ? *point.previous : point.at);
    }
    m_painter->setPen(color);
    m_painter->drawPoint(point.at);
}

void TrendCurvePainter::DrawBaselines(const Sample& sample)
{
    for (int index = 0; index < std::ssize(m_charts); ++index) {
        const XCross& chart = *m_charts[index];
        if (const std::optional<int> y = sample.charts[index].baselineY) {
            const int left = chart.layout.plotLeft;
            FillRectColor(*m_painter, {left, *y, left + chart.layout.plotWidth, *y + 1},
                          chart.PrintColor(chart.axisColor));
        }
    }
}

void TrendCurvePainter::AddBands(const Sample& sample, Curve& curve)
{
    for (BandTrace& band : curve.state->bands) {
        for (Trace& trace : curve.traces) {
            if (!band.present || trace.steps)
                continue;
            const QPoint last(m_state.lastX, band.lastY[trace.chart]);
            const QPoint at(sample.x, trace.YOf(band.value));
            band.lastY[trace.chart] = at.y();
            if (!sample.inRange)
                continue;
            if (!sample.flags.Has(CurveFlag::Connect) || !band.previous)
                trace.batch.AddDot(StyleOf(band), at);
            else if (last != at)
                trace.batch.AddLine(StyleOf(band), last, at);
        }
        band.previous = band.present;
    }
}

void TrendCurvePainter::AddSymbol(const Sample& sample, TrendCurveState& curve, int chart, QPoint at, float value)
{
    if (sample.flags.HasAny({CurveFlag::NoSymbols, CurveFlag::Bars}))
        return;
    const int distance = at.x() - curve.lastSymbol[chart].x;
    // In an XY display a curve also runs to the left.
    if (std::abs(distance) <= sample.labelInterval && !sample.flags.Has(CurveFlag::ChannelAxis))
        return;
    curve.lastSymbol[chart] = {at.x(), at.y(), value};
    m_marks.push_back({.chart = chart,
                       .at = {at.x(), at.y()},
                       .curve = &curve,
                       .value = value,
                       .writeValue = sample.flags.Has(CurveFlag::SymbolValues)});
    if (!m_state.labelsStarted[chart])
        StaggerSymbols(sample, curve, chart, at.x());
}

/// Spreads the symbols of the curves over the interval, so that they do not stand in one column.
void TrendCurvePainter::StaggerSymbols(const Sample& sample, const TrendCurveState& first, int chart, int x)
{
    m_state.labelsStarted.set(chart);
    const int pitch = sample.labelInterval / m_state.labelledCurves;
    int position = x - sample.labelInterval;
    for (auto curve = std::ranges::find(m_curves, &first, &Curve::state) + 1; curve != m_curves.end(); ++curve) {
        if (curve->state->symbol != CurveSymbol::None)
            curve->state->lastSymbol[chart].x = position += pitch;
    }
}

void TrendCurvePainter::AddNotes(TrendCurveState& curve, int chart, QPoint at)
{
    for (CurveNote& note : NotesInWindow(curve, m_state)) {
        if (note.drawnInChart[chart])
            continue;
        note.drawnInChart.set(chart);
        m_marks.push_back({.chart = chart,
                           .at = {at.x(), at.y()},
                           .curve = &curve,
                           .note = static_cast<std::size_t>(&note - curve.notes.data()),
                           .dotColor = curve.color});
        if (!m_state.keepNoteBoxes) {
            const PainterState state(*m_painter);
            m_painter->setFont(m_charts[chart]->labelFont);
            note.box = PlaceCurveNote(*m_painter, *m_charts[chart], note, m_marks.back().at, m_state.rowHeight);
        }
    }
}

void TrendCurvePainter::ClipTo(QPainter& painter, int chart) const
{
    if (m_state.selectChartClip && m_charts[chart]->clip)
        painter.setClipRect(m_charts[chart]->clip->ToQRect(), Qt::IntersectClip);
}

void TrendCurvePainter::GoOn(QPainter& painter)
{
    m_painter = &painter;
}

/// Without pixels, whatever was drawn now would lie below all that is still to come.
void TrendCurvePainter::Pause()
{
    if (m_pixels && m_gathered > 0)
        DrawGathered(false);
    m_painter = nullptr;
}

void TrendCurvePainter::Flush()
{
    if (std::exchange(m_complete, true))
        return;
    for (Curve& curve : m_curves)
        CloseColumn(curve);
    DrawGathered(true);
    if (!m_markImage.isNull()) {
        DrawMarksApart();
        m_painter->drawImage(0, 0, m_markImage);
    } else {
        DrawMarks(*m_painter);
    }
    if (m_pixels && m_state.growing)
        KeepMarksAbove();
    m_marks.clear();
    m_markImage = {};
}

/// Draws them once more, by themselves, to see which pixels they cover.
void TrendCurvePainter::KeepMarksAbove()
{
    if (!m_markImage.isNull())
        return m_pixels->Raise(m_markImage, {});
    const QRect whole(0, 0, m_painter->device()->width(), m_painter->device()->height());
    const int farthest = m_state.symbolSize / 8; // No symbol is that large.
    QRect reached;
    for (const Mark& mark : m_marks) {
        QRect around(mark.at.x - farthest, mark.at.y - farthest, 2 * farthest, 2 * farthest);
        if (mark.writeValue || mark.curve->symbol == CurveSymbol::Text)
            around.adjust(0, 0, whole.width(), 2 * m_state.rowHeight);
        reached |= mark.note ? whole : around & whole;
    }
    if (reached.isEmpty())
        return;
    QImage symbols(reached.size(), QImage::Format_ARGB32_Premultiplied);
    symbols.fill(Qt::transparent);
    QPainter painter(&symbols);
    painter.translate(-reached.topLeft());
    DrawMarks(painter);
    m_pixels->Raise(symbols, reached.topLeft());
}

/// All but the symbols and notes. Of the lines, those that may still grow wait for the end.
void TrendCurvePainter::DrawGathered(bool atEnd)
{
    m_gathered = 0;
    for (int chart = 0; chart < std::ssize(m_charts); ++chart) {
        const PainterState state(*m_painter);
        ClipTo(*m_painter, chart);
        DrawTraces(chart, atEnd);
        for (const ProfilePoint& point : m_profile) {
            if (point.chart == chart)
                DrawProfilePoint(point);
        }
    }
    m_profile.clear();
    if (m_pixels && m_marks.size() > MostMarks)
        DrawMarksApart();
}

void TrendCurvePainter::DrawTraces(int chart, bool atEnd)
{
    constexpr int LayersPerCurve = 32;
    if (m_pixels)
        m_pixels->SetPainter(*m_painter);
    int layer = 2; // A band lies below its curve.
    for (Curve& curve : m_curves) {
        for (Trace& trace : curve.traces) {
            if (trace.chart != chart)
                continue;
            trace.batch.Take(
                atEnd, [&](const TraceBatch::Style& style, std::span<const QLine> lines, std::span<const QPoint> dots) {
                    if (!lines.empty())
                        DrawLines(lines, style.pen ? *style.pen : QPen(ToQColor(style.color)), layer + style.layer);
                    if (!dots.empty())
                        DrawDots(dots, ToQColor(style.color), layer + style.layer);
                });
        }
        layer += LayersPerCurve;
    }
    if (m_pixels)
        m_pixels->Flush();
}

void TrendCurvePainter::DrawLines(std::span<const QLine> lines, const QPen& pen, int layer)
{
    if (m_pixels)
        return m_pixels->DrawLines(lines, pen, layer);
    m_painter->setPen(pen);
    m_painter->drawLines(lines.data(), static_cast<int>(lines.size()));
}

void TrendCurvePainter::DrawDots(std::span<const QPoint> dots, const QColor& color, int layer)
{
    if (m_pixels)
        return m_pixels->DrawPoints(dots, color, layer);
    m_painter->setPen(color);
    m_painter->drawPoints(dots.data(), static_cast<int>(dots.size()));
}

void TrendCurvePainter::DrawMarks(QPainter& painter) const
{
    for (int chart = 0; chart < std::ssize(m_charts); ++chart) {
        const PainterState state(painter);
        ClipTo(painter, chart);
        painter.setFont(m_charts.front()->valueFont);
        for (const Mark& mark : m_marks) {
            if (mark.chart != chart)
                continue;
            if (mark.note)
                DrawCurveNote(painter, *m_charts[chart], mark.curve->notes[*mark.note], mark.at, m_state.rowHeight,
                              mark.dotColor);
            else
                DrawCurveSymbol(painter, mark.at, *mark.curve, m_state.symbolSize, mark.value, mark.writeValue);
        }
    }
}

/// On an image that comes above the curves at the end.
void TrendCurvePainter::DrawMarksApart()
{
    if (m_markImage.isNull()) {
        m_markImage =
            QImage(m_painter->device()->width(), m_painter->device()->height(), QImage::Format_ARGB32_Premultiplied);
        m_markImage.fill(Qt::transparent);
    }
    QPainter painter(&m_markImage);
    painter.setClipRect(m_markImage.rect());
    DrawMarks(painter);
    m_marks.clear();
}
