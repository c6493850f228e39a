#include "toolkit/paint/chart/pixel_cover.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

// The search for a full area must not cost more than it spares.
constexpr int FewestLinesToSearch = 32;
constexpr int PixelsSearchedPerLine = 16;

int SizeOf(const Rect& area)
{
    return area.Width() * area.Height();
}

} // namespace

void PixelCover::Begin(QSize image)
{
    m_image = image;
    m_area = Rect{0, 0, image.width(), image.height()}.Inflated(PixelLine::Margin, PixelLine::Margin);
    m_width = m_area.Width();
    m_pixels.assign(m_width * m_area.Height(), Hidden);
    for (int y = 0; y < image.height(); ++y)
        std::fill_n(PixelAt({0, y}), image.width(), 0);
    m_shown.resize(m_width);
    m_bounds = m_hiddenBelow = {};
}

void PixelCover::BeginCurve(const Rect& bounds, const Rect& full)
{
    const int width = m_bounds.Width();
    for (int y = m_bounds.top; y < m_bounds.bottom; ++y) {
        std::uint8_t* const row = PixelAt({m_bounds.left, y});
        for (int x = 0; x < width; ++x)
            row[x] = row[x] ? Hidden : 0;
    }
    const Rect reached = bounds.Inflated(PixelLine::Margin, PixelLine::Margin);
    m_bounds = {std::max(reached.left, m_area.left), std::max(reached.top, m_area.top),
                std::min(reached.right, m_area.right), std::min(reached.bottom, m_area.bottom)};
    m_full = m_hidden = m_hiddenBelow;
    if (!full.IsEmpty())
        m_full = full;
    for (int y = full.top; y < full.bottom; ++y)
        std::fill_n(PixelAt({full.left, y}), full.Width(), Hidden);
    m_linesToSearch = FewestLinesToSearch;
}

void PixelCover::CoverPart(QPointF from, QPointF to)
{
    if (!CutLineToImage(from, to, m_image))
        return;
    const Rect full = m_full.Inflated(-1, -1);
    if (full.Contains({static_cast<int>(from.x()), static_cast<int>(from.y())}) &&
        full.Contains({static_cast<int>(to.x()), static_cast<int>(to.y())}))
        ++m_linesSpared;
    else
        Cover({PixelLine::ToUnits(from), PixelLine::ToUnits(to)});
}

void PixelCover::Cover(const PixelLine& line)
{
    if (line.first > line.last)
        return;
    const std::ptrdiff_t along = line.steep ? m_width : 1;
    const std::ptrdiff_t across = line.steep ? 1 : m_width;
    std::uint8_t* pixel = PixelAt({0, 0}) + line.first * along;
    int height = line.start;
    for (int step = line.first; step <= line.last; ++step, pixel += along, height += line.slope)
        pixel[(height >> PixelLine::FractionBits) * across] |= Covered;

    if (--m_linesToSearch <= 0) {
        const int half = line.first + (line.last - line.first) / 2;
        const QPoint middle(half, line.HeightAt(half));
        FindFullArea(line.steep ? middle.transposed() : middle);
    }
}

bool PixelCover::IsFull(const Rect& area)
{
    if (area.left < m_area.left || area.top < m_area.top || area.right > m_area.right || area.bottom > m_area.bottom)
        return false;
    for (int y = area.top; y < area.bottom; ++y) {
        const std::uint8_t* const row = PixelAt({area.left, y});
        bool gap = false;
        for (int x = 0; x < area.Width(); ++x)
            gap |= (row[x] & (Covered | Hidden)) == 0;
        if (gap)
            return false;
    }
    return true;
}

/// Grows a rectangle to all sides, in steps that double. Lines that follow one another are mostly near each other.
void PixelCover::FindFullArea(QPoint around)
{
    Rect full{around.x(), around.y(), around.x() + 1, around.y() + 1};
    const bool found = IsFull(full);
    int searched = 1;
    std::array<int, 4> steps{1, 1, 1, 1};
    for (bool grows = found; grows;) {
        grows = false;
        for (std::size_t side = 0; side < steps.size(); ++side) {
            int& step = steps[side];
            if (step == 0)
                continue;
            const std::array<Rect, 4> strips{{{full.left - step, full.top, full.left, full.bottom},
                                              {full.right, full.top, full.right + step, full.bottom},
                                              {full.left, full.top - step, full.right, full.top},
                                              {full.left, full.bottom, full.right, full.bottom + step}}};
            const Rect& strip = strips[side];
            searched += SizeOf(strip);
            if (IsFull(strip)) {
                full = {std::min(full.left, strip.left), std::min(full.top, strip.top),
                        std::max(full.right, strip.right), std::max(full.bottom, strip.bottom)};
                step *= 2;
            } else {
                step /= 2;
            }
            grows |= step > 0;
        }
    }
    if (found && (SizeOf(full) > SizeOf(m_full) || m_linesSpared < FewestLinesToSearch))
        m_full = full;
    m_linesSpared = 0;
    m_linesToSearch = FewestLinesToSearch + searched / PixelsSearchedPerLine;
}

void PixelCover::TakeLines(std::vector<QLine>& lines)
{
    const int width = m_bounds.Width();
    for (int y = m_bounds.top; width > 0 && y < m_bounds.bottom; ++y) {
        std::uint8_t* const row = PixelAt({m_bounds.left, y});
        std::uint8_t* const shown = m_shown.data();
        for (int x = 0; x < width; ++x) {
            shown[x] = (row[x] & (Covered | Hidden)) == Covered;
            row[x] = row[x] & Covered ? (row[x] & Hidden) | OtherColor : row[x];
        }
        const std::uint8_t* const end = shown + width;
        const std::uint8_t* pixel = shown;
        while ((pixel = static_cast<const std::uint8_t*>(std::memchr(pixel, 1, end - pixel)))) {
            const auto* after = static_cast<const std::uint8_t*>(std::memchr(pixel, 0, end - pixel));
            if (!after)
                after = end;
            lines.emplace_back(static_cast<int>(pixel - shown) + m_bounds.left, y,
                               static_cast<int>(after - shown) - 1 + m_bounds.left, y);
            pixel = after;
        }
    }
    m_hiddenBelow = m_full;
    m_full = m_hidden;
}
