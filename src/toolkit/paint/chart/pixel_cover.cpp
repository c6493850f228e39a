#include "toolkit/paint/chart/pixel_cover.h"

#include <algorithm>
#include <cstring>

namespace {

/// Of the height above a row's edge.
constexpr int FractionBits = 16;

// The search for a full area must not cost more than it spares.
constexpr int FewestLinesToSearch = 32;
constexpr int PixelsSearchedPerLine = 16;

/// QPainter cuts lines off so far outside the image.
constexpr int CutDistance = 1;

/// Moves the end of a line along it, into the range of one coordinate. False when the line lies outside.
bool CutEnd(double& end, double& across, double other, double otherAcross, double lowest, double highest)
{
    const double bound = end < lowest ? lowest : highest;
    if (end >= lowest && end <= highest)
        return true;
    if (end < lowest ? other <= lowest : other >= highest)
        return false;
    across += (otherAcross - across) / (other - end) * (bound - end);
    end = bound;
    return true;
}

} // namespace

void PixelCover::Begin(QSize image, const Rect& bounds)
{
    // A line that is cut off may leave its way by a pixel.
    constexpr int Margin = 2;
    m_image = image;
    const int margin = CutDistance + Margin;
    m_area = {std::max(bounds.left - Margin, -margin), std::max(bounds.top - Margin, -margin),
              std::min(bounds.right + Margin, image.width() + margin),
              std::min(bounds.bottom + Margin, image.height() + margin)};
    m_width = std::max(m_area.Width(), 0);
    const std::size_t size = m_width * std::max(m_area.Height(), 0);
    if (m_pixels.size() < size)
        m_pixels.resize(size);
    m_full = {};
    m_linesToSearch = FewestLinesToSearch;
}

void PixelCover::CoverPart(QPointF from, QPointF to)
{
    const double right = m_image.width() + CutDistance;
    const double bottom = m_image.height() + CutDistance;
    double& x1 = from.rx();
    double& y1 = from.ry();
    double& x2 = to.rx();
    double& y2 = to.ry();
    if (CutEnd(x1, y1, x2, y2, -CutDistance, right) && CutEnd(x2, y2, x1, y1, -CutDistance, right) &&
        CutEnd(y1, x1, y2, x2, -CutDistance, bottom) && CutEnd(y2, x2, y1, x1, -CutDistance, bottom))
        Cover({static_cast<int>(x1 * Unit), static_cast<int>(y1 * Unit)},
              {static_cast<int>(x2 * Unit), static_cast<int>(y2 * Unit)});
}

/// One pixel for each step along the longer side.
void PixelCover::Cover(QPoint from, QPoint to)
{
    constexpr double One = 1 << FractionBits;
    const bool steep = std::abs(to.x() - from.x()) < std::abs(to.y() - from.y());
    if (steep) {
        from = from.transposed();
        to = to.transposed();
    }
    if (from.x() > to.x())
        std::swap(from, to);
    if (from.x() == to.x())
        return;
    const int slope = static_cast<int>((to.y() - from.y()) * One / (to.x() - from.x()));
    const int first = from.x() >> UnitBits;
    const int last = to.x() >> UnitBits;
    // Where it rises, a line changes its row in the middle of a step, else at the start of one.
    const int lead = first * Unit - from.x() + (slope > 0 ? Unit : Unit / 2);
    int row = from.y() * (1 << (FractionBits - UnitBits)) - (slope >> 1) + (lead * slope >> UnitBits);

    const std::ptrdiff_t along = steep ? m_width : 1;
    const std::ptrdiff_t across = steep ? 1 : m_width;
    std::uint8_t* pixel = PixelAt({0, 0}) + first * along;
    for (int step = first; step <= last; ++step, pixel += along, row += slope)
        pixel[(row >> FractionBits) * across] = Covered;
}

bool PixelCover::IsFull(const Rect& area)
{
    if (area.left < m_area.left || area.top < m_area.top || area.right > m_area.right || area.bottom > m_area.bottom)
        return false;
    const std::uint8_t* row = PixelAt({area.left, area.top});
    for (int y = area.top; y < area.bottom; ++y, row += m_width) {
        if (std::memchr(row, 0, area.Width()))
            return false;
    }
    return true;
}

/// Grows a rectangle by one side after the other. Lines that follow one another are mostly near each other.
void PixelCover::FindFullArea(QPoint around)
{
    Rect full{around.x(), around.y(), around.x() + 1, around.y() + 1};
    int searched = 0;
    const auto grow = [&](Rect side) {
        searched += side.Width() * side.Height();
        if (!IsFull(side))
            return false;
        full = {std::min(full.left, side.left), std::min(full.top, side.top), std::max(full.right, side.right),
                std::max(full.bottom, side.bottom)};
        return true;
    };
    const bool covered = IsFull(full);
    for (bool grows = covered; grows;) {
        grows = grow({full.left - 1, full.top, full.left, full.bottom});
        grows |= grow({full.right, full.top, full.right + 1, full.bottom});
        grows |= grow({full.left, full.top - 1, full.right, full.top});
        grows |= grow({full.left, full.bottom, full.right, full.bottom + 1});
    }
    m_full = covered ? full : Rect();
    m_linesToSearch = FewestLinesToSearch + searched / PixelsSearchedPerLine;
}

void PixelCover::TakeLines(std::vector<QLine>& lines)
{
    std::uint8_t* row = m_pixels.data();
    for (int y = m_area.top; y < m_area.bottom; ++y, row += m_width) {
        std::uint8_t* const end = row + m_width;
        std::uint8_t* pixel = row;
        while ((pixel = static_cast<std::uint8_t*>(std::memchr(pixel, Covered, end - pixel)))) {
            auto* after = static_cast<std::uint8_t*>(std::memchr(pixel, 0, end - pixel));
            if (!after)
                after = end;
            std::fill(pixel, after, 0);
            lines.emplace_back(static_cast<int>(pixel - row) + m_area.left, y,
                               static_cast<int>(after - row) - 1 + m_area.left, y);
            pixel = after;
        }
    }
}
