#include "features/trend/paint/trend_picture.h"

#include "common/log/guarded.h"
#include "engine/project/change/channel_watch.h"
#include "engine/project/model/project.h"
#include "features/trend/paint/charts/graph_texts.h"
#include "features/trend/paint/charts/overlays.h"
#include "features/trend/paint/charts/screen_charts.h"
#include "features/trend/paint/charts/screen_layout.h"
#include "features/trend/paint/curves/curve_source.h"
#include "features/trend/paint/state/graph_setup.h"
#include "toolkit/paint/images.h"
#include "toolkit/paint/primitives.h"

namespace {

using Result = CurveSource::Result;

/// More new scans than can be drawn in this time are drawn like a redraw.
constexpr std::chrono::milliseconds LiveSlice{20};

/// All that lies under the curves.
void PaintFrame(GraphState& state, QPainter& painter, const Rect& area, GraphTarget target)
{
    ResetEmptyDigitalScreens(state);
    PrepareDrawingSurface(state, painter, area, target);
    if (!state.IsPrinting())
        FillRectColor(painter, area, state.look.backgroundColor);
    DrawInfoBar(state, painter);
    ConfigureScreenCharts(state, painter);
    PaintReferenceLines(state, painter);
}

std::unique_ptr<CurveSource> MakeSource(GraphState& state)
{
    return state.online ? MakeOnlineSource(state) : MakeRecordedSource(state);
}

/// Pauses for the windows if somebody waits for it. False when cancelled.
bool DrawCurves(GraphState& state, QPainter& painter)
{
    constexpr double FullProgress = 100;
    const std::unique_ptr<CurveSource> source = MakeSource(state);
    if (!state.reportOutput) {
        source->Draw(painter, CurveSource::Clock::time_point::max());
        return true;
    }
    const ChannelWatch channels(state.project);
    for (bool more = true; more && !state.outputCancelled;) {
        more = source->Draw(painter, CurveSource::Clock::now() + state.slice) == Result::More;
        const double done = more ? source->Progress() / FullProgress : 1;
        state.outputCancelled =
            !state.reportOutput(state.outputShare.start + state.outputShare.Span() * done) || channels.WereReplaced();
    }
    return !state.outputCancelled;
}

/// A document keeps each line that is drawn. Those of a long XY display would fill the memory.
bool MustPrintPixels(const GraphState& state)
{
    constexpr double MostScansOfLines = 100'000;
    return state.IsPrinting() && state.IsXY() && !state.online &&
           state.endTime - state.startTime > MostScansOfLines * state.project.settings.interval.seconds;
}

/// Whoever scales the picture mixes the colours of a curve and of the empty pixels beside it. Black ones, as Qt leaves
/// them, would darken each thin curve.
QImage WithColorsAround(const QImage& curves)
{
    QImage colors(curves.size(), QImage::Format_RGB32);
    colors.fill(Qt::white);
    QPainter painter(&colors);
    for (const int distance : {2, 1}) {
        for (const int x : {-distance, 0, distance}) {
            for (const int y : {-distance, 0, distance})
                painter.drawImage(x, y, curves);
        }
    }
    painter.drawImage(0, 0, curves);
    painter.end();

    QImage picture(curves.size(), QImage::Format_ARGB32);
    for (int y = 0; y < picture.height(); ++y) {
        const auto* const curve = reinterpret_cast<const QRgb*>(curves.constScanLine(y));
        const auto* const color = reinterpret_cast<const QRgb*>(colors.constScanLine(y));
        std::transform(curve, curve + picture.width(), color, reinterpret_cast<QRgb*>(picture.scanLine(y)),
                       [](QRgb at, QRgb mixed) { return (mixed & RGB_MASK) | (at & ~RGB_MASK); });
    }
    return picture;
}

bool PrintPixels(GraphState& state, QPainter& painter, const Rect& area)
{
    QImage image(area.right, area.bottom, QImage::Format_ARGB32_Premultiplied);
    if (image.isNull()) // A layout's frame may have no room.
        return DrawCurves(state, painter);
    image.fill(Qt::transparent);
    QPainter pixels(&image);
    if (!DrawCurves(state, pixels))
        return false;
    painter.setRenderHint(QPainter::LosslessImageRendering);
    pixels.end();
    painter.drawImage(0, 0, WithColorsAround(image));
    return true;
}

/// The online source draws these itself, since they change with its scans.
void PaintRecordedMarks(const GraphState& state, QPainter& painter)
{
    if (state.online)
        return;
    PaintEventMarks(state, painter);
    PaintAlarmRanges(state, painter);
    PaintProfileTime(state, painter);
}

void PaintOverCurves(const GraphState& state, QPainter& painter)
{
    PaintRecordedMarks(state, painter);
    if (state.paintCursors)
        state.paintCursors(painter);
    else
        DrawCompareLegend(state, painter);
}

} // namespace

void PaintTrend(GraphState& state, QPainter& painter, const Rect& area, GraphTarget target)
{
    const PainterState saved(painter);
    painter.setClipRect(area.ToQRect(), Qt::IntersectClip);
    PaintFrame(state, painter, area, target);
    if (!(MustPrintPixels(state) ? PrintPixels(state, painter, area) : DrawCurves(state, painter)))
        return;
    PaintOverCurves(state, painter);
}

TrendPieces::TrendPieces(GraphState& state, QImage& image) : m_state(state), m_painter(&image)
{
    m_painter.setClipRect(image.rect());
    PaintFrame(state, m_painter, ToRect(image.rect()), GraphTarget::Image);
    m_source = MakeSource(state);
}

TrendPieces::~TrendPieces() = default;

bool TrendPieces::PaintNext()
{
    if (m_source->Draw(m_painter, CurveSource::Clock::now() + m_state.slice) == Result::More)
        return true;
    PaintOverCurves(m_state, m_painter);
    return false;
}

TrendPicture::TrendPicture(GraphState& state) : m_state(state) {}

TrendPicture::~TrendPicture() = default;

void TrendPicture::Layout(QSize size, double pixelRatio)
{
    Stop();
    // The many lines of an XY display are fast only on pixels that are not scaled.
    pixelRatio = m_state.IsXY() ? 1 : pixelRatio;
    size = size.expandedTo({1, 1});
    m_area = {0, 0, size.width(), size.height()};
    if (m_image.size() != size * pixelRatio || m_image.devicePixelRatio() != pixelRatio) {
        m_image = NewPicture(size * pixelRatio);
        m_image.setDevicePixelRatio(pixelRatio);
        m_image.fill(ToQColor(m_state.look.backgroundColor));
    }
    if (m_image.isNull())
        return;
    QPainter painter(&m_image);
    ResetEmptyDigitalScreens(m_state);
    PrepareDrawingSurface(m_state, painter, m_area, GraphTarget::Window);
}

void TrendPicture::BeginRedraw()
{
    Stop();
    if (m_image.isNull() || m_state.project.document.closing)
        return;
    Guarded("GraphView::OnDraw", [this] {
        QPainter painter(&m_image);
        PaintFrame(m_state, painter, m_area, GraphTarget::Window);
        m_configuration = m_state.configurationCount;
        m_state.redrawDeferred = !m_state.instantRedraw;
        if (m_state.instantRedraw)
            m_source = MakeSource(m_state);
        else
            m_state.curveRecords.clear();
    });
    m_state.updateFlags = m_state.updateFlags & GraphUpdate::CloseAfterPaint;
    m_state.redrawBusy = m_source != nullptr;
}

bool TrendPicture::IsOutdated() const
{
    return m_configuration != m_state.configurationCount || m_state.channelCount != m_state.project.channels.Count();
}

bool TrendPicture::Advance(std::chrono::milliseconds slice)
{
    const auto draw = [&] {
        QPainter painter(&m_image);
        painter.setFont(m_state.layout.labelFont);
        const Result result = m_source->Draw(painter, CurveSource::Clock::now() + slice);
        if (result == Result::Done)
            PaintRecordedMarks(m_state, painter);
        return result;
    };
    const Result result = IsOutdated() ? Result::NeedsRedraw : Guarded("GraphView::OnDraw", draw, Result::Done);
    m_state.redrawBusy = result == Result::More;
    if (result == Result::NeedsRedraw)
        BeginRedraw();
    else if (!m_state.redrawBusy && !m_state.online)
        m_source.reset();
    return result != Result::Unchanged;
}

void TrendPicture::ContinueRedraw(std::chrono::milliseconds slice)
{
    if (!m_state.redrawBusy)
        return;
    if (!m_source || m_state.project.document.closing)
        return Stop();
    // Not by ending the source: an online window goes on with the scans to come.
    if (m_state.updateFlags.Has(GraphUpdate::Abort))
        m_source->SkipToEnd();
    Advance(slice);
}

void TrendPicture::Stop()
{
    m_source.reset();
    m_state.redrawBusy = false;
}

int TrendPicture::Progress() const
{
    return m_source && m_state.redrawBusy ? m_source->Progress() : 100;
}

bool TrendPicture::PaintNewScans()
{
    if (!m_state.online || m_state.showHistory || m_state.redrawBusy || m_image.isNull() ||
        m_state.project.document.closing)
        return false;
    if (!m_state.instantRedraw) {
        m_state.redrawDeferred = true;
        return false;
    }
    m_state.updateFlags.Clear(GraphUpdate::Abort);
    const auto start = CurveSource::Clock::now();
    if (!m_source)
        BeginRedraw();
    else if (!Advance(LiveSlice))
        return false;
    // A short redraw ends here, so that the window never shows it without curves.
    if (CurveSource::Clock::now() - start < LiveSlice)
        ContinueRedraw(LiveSlice);
    return true;
}

void TrendPicture::RedrawInfoBar()
{
    if (m_image.isNull() || IsOutdated())
        return;
    QPainter painter(&m_image);
    DrawInfoBar(m_state, painter);
}

bool TrendPicture::RedrawValueAxes(int screen)
{
    if (m_image.isNull() || IsOutdated())
        return false;
    XCross& chart = m_state.screens.at(screen).chart;
    // The innermost axis gives the grid, and a logarithmic one has other divisions.
    if (m_state.screens[screen].grid && std::ranges::any_of(chart.curves, &XCrossMarker::IsLogarithmic))
        return false;
    QPainter painter(&m_image);
    const ChartLayout& layout = chart.layout;
    const int bottom = std::min(layout.plotBottom + layout.labelOffset, chart.outerRect.bottom);
    FillRectColor(painter, {chart.outerRect.left, chart.outerRect.top, layout.plotLeft, bottom}, chart.backgroundColor);
    chart.layoutValid = true;
    chart.Draw(painter, {ChartPart::ValueAxes, ChartPart::NoGrid});
    return true;
}
