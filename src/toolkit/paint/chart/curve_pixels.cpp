#include "toolkit/paint/chart/curve_pixels.h"

#include "platform/large_pages.h"
#include "platform/zeroed_memory.h"
#include "toolkit/paint/chart/pixel_line.h"
#include "toolkit/paint/chart/trace_batch.h"

#include <QPaintEngine>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

/// A square end reaches half the pen's width further, and a slanted one somewhat more.
constexpr int MarginOf(double penWidth)
{
    return static_cast<int>(penWidth) + 2;
}

/// One for each pixel. The system gives the memory only where it is used, as it takes long for that of a large image.
int* MakeZeros(QSize size)
{
    constexpr std::size_t LargeImage = 8 << 20;
    const std::size_t bytes = static_cast<std::size_t>(size.width()) * size.height() * sizeof(int);
    void* const zeros = std::calloc(bytes, 1);
    if (!zeros)
        throw std::bad_alloc();
    if (bytes >= LargeImage)
        platform::UseLargePages(zeros, bytes);
    return static_cast<int*>(zeros);
}

} // namespace

CurvePixels::CurvePixels(QSize size) : m_size(size), m_layers(MakeZeros(size), std::free) {}

void CurvePixels::FetchMemory()
{
    platform::FetchPages(m_layers.get(), IndexOf(0, m_size.height()) * sizeof(int));
}

void CurvePixels::Clear()
{
    constexpr std::size_t PixelsPerPage = 1024;
    const std::size_t end = IndexOf(0, m_size.height());
    for (std::size_t first = 0; first < end; first += PixelsPerPage) {
        const std::span page(&m_layers[first], std::min(PixelsPerPage, end - first));
        // To write where nothing was drawn would take new memory.
        if (std::ranges::any_of(page, [](int layer) { return layer != 0; }))
            std::ranges::fill(page, 0);
    }
}

bool CurvePixels::Suits(const QPainter& painter)
{
    return painter.device()->devType() == QInternal::Image && painter.device()->depth() == 32 &&
           painter.paintEngine()->type() == QPaintEngine::Raster && painter.deviceTransform().isIdentity() &&
           !painter.testRenderHint(QPainter::Antialiasing);
}

void CurvePixels::SetPainter(const QPainter& painter)
{
    auto* const image = static_cast<QImage*>(painter.device());
    m_pixels = reinterpret_cast<QRgb*>(image->bits());
    const QRect whole = image->rect();
    m_clip = Rect::FromQRect(painter.hasClipping() ? painter.clipBoundingRect().toAlignedRect() & whole : whole);
}

void CurvePixels::DrawRow(int y, int left, int right, int layer, QRgb color)
{
    left = std::max(left, m_clip.left);
    const int count = std::min(right + 1, m_clip.right) - left;
    if (y < m_clip.top || y >= m_clip.bottom || count <= 0)
        return;
    const std::size_t first = IndexOf(left, y);
    int* const layers = &m_layers[first];
    QRgb* const pixels = m_pixels + first;
    for (int x = 0; x < count; ++x) {
        pixels[x] = layers[x] > layer ? pixels[x] : color;
        layers[x] = std::max(layers[x], layer);
    }
}

void CurvePixels::DrawColumn(int x, int top, int bottom, int layer, QRgb color)
{
    if (x < m_clip.left || x >= m_clip.right)
        return;
    const int end = std::min(bottom + 1, m_clip.bottom);
    int y = std::max(top, m_clip.top);
    for (std::size_t pixel = IndexOf(x, y); y < end; ++y, pixel += m_size.width())
        Set(pixel, layer, color);
}

void CurvePixels::DrawLine(QPoint from, QPoint to, int layer, QRgb color)
{
    if (from.x() == to.x())
        return DrawColumn(to.x(), std::min(from.y(), to.y()), std::max(from.y(), to.y()), layer, color);
    if (from.y() == to.y())
        return DrawRow(to.y(), std::min(from.x(), to.x()), std::max(from.x(), to.x()), layer, color);
    QPointF cutFrom = from;
    QPointF cutTo = to;
    if (!CutLineToImage(cutFrom, cutTo, m_size))
        return;
    const PixelLine line(PixelLine::ToUnits(cutFrom), PixelLine::ToUnits(cutTo));
    const Rect clip = line.steep ? Rect{m_clip.top, m_clip.left, m_clip.bottom, m_clip.right} : m_clip;
    const std::size_t along = line.steep ? m_size.width() : 1;
    const std::size_t across = line.steep ? 1 : m_size.width();
    const int last = std::min(line.last, clip.right - 1);
    for (int step = std::max(line.first, clip.left); step <= last; ++step) {
        const int height = line.HeightAt(step);
        if (height >= clip.top && height < clip.bottom)
            Set(step * along + height * across, layer, color);
    }
}

void CurvePixels::DrawLines(std::span<const QLine> lines, const QPen& pen, int layer)
{
    if (!TraceBatch::IsThin(pen))
        return DrawStrokes(lines, pen, layer);
    const QRgb color = pen.color().rgb();
    for (const QLine& line : lines)
        DrawLine(line.p1(), line.p2(), layer, color);
}

void CurvePixels::DrawPoints(std::span<const QPoint> points, const QColor& color, int layer)
{
    for (const QPoint at : points) {
        if (m_clip.Contains({at.x(), at.y()}))
            Set(IndexOf(at.x(), at.y()), layer, color.rgb());
    }
}

void CurvePixels::DrawStrokes(std::span<const QLine> lines, const QPen& pen, int layer)
{
    if (m_strokeImage.isNull()) {
        int* const zeros = MakeZeros(m_size);
        m_strokeImage = QImage(reinterpret_cast<uchar*>(zeros), m_size.width(), m_size.height(), QImage::Format_RGB32,
                               std::free, zeros);
    }
    if (!m_strokePainter.isActive()) {
        m_strokePainter.begin(&m_strokeImage);
        m_strokeBounds = {m_size.width(), m_size.height(), 0, 0};
    }
    m_strokes.push_back({layer, pen.color().rgb()});
    QPen numbered = pen;
    numbered.setColor(QColor::fromRgb(static_cast<QRgb>(m_strokes.size())));
    m_strokePainter.setPen(numbered);
    m_strokePainter.setClipRect(m_clip.ToQRect());
    m_strokePainter.drawLines(lines.data(), static_cast<int>(lines.size()));

    const int margin = MarginOf(pen.widthF());
    for (const QLine& line : lines) {
        const auto [left, right] = std::minmax({line.x1(), line.x2()});
        const auto [top, bottom] = std::minmax({line.y1(), line.y2()});
        m_strokeBounds = {std::min(m_strokeBounds.left, left - margin), std::min(m_strokeBounds.top, top - margin),
                          std::max(m_strokeBounds.right, right + margin),
                          std::max(m_strokeBounds.bottom, bottom + margin)};
    }
}

void CurvePixels::Flush()
{
    if (!m_strokePainter.isActive())
        return;
    m_strokePainter.end();
    const int left = std::max(m_strokeBounds.left, 0);
    const int right = std::min(m_strokeBounds.right, m_size.width());
    for (int y = std::max(m_strokeBounds.top, 0); y < std::min(m_strokeBounds.bottom, m_size.height()); ++y) {
        auto* const numbers = reinterpret_cast<QRgb*>(m_strokeImage.scanLine(y));
        for (int x = left; x < right; ++x) {
            if (const QRgb number = numbers[x] & RGB_MASK) {
                const Stroke& stroke = m_strokes[number - 1];
                Set(IndexOf(x, y), stroke.layer, stroke.color);
                numbers[x] = 0;
            }
        }
    }
    m_strokes.clear();
}

void CurvePixels::Raise(const QImage& symbols, QPoint place)
{
    for (int y = 0; y < symbols.height(); ++y) {
        const auto* const row = reinterpret_cast<const QRgb*>(symbols.constScanLine(y));
        int* const layers = &m_layers[IndexOf(place.x(), place.y() + y)];
        for (int x = 0; x < symbols.width(); ++x)
            layers[x] = qAlpha(row[x]) ? std::numeric_limits<int>::max() : layers[x];
    }
}

void CurvePixels::Scroll(int pixels)
{
    for (int y = 0; y < m_size.height(); ++y) {
        int* const row = &m_layers[IndexOf(0, y)];
        int* const end = row + m_size.width();
        std::fill(std::shift_left(row, end, pixels), end, 0);
    }
}
