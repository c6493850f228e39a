#include "toolkit/paint/chart/pixel_cover.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

/// Of the height above a row's edge.
constexpr int FractionBits = 16;

// The search for a full area must not cost more than it spares.
constexpr int FewestLinesToSearch = 32;
constexpr int PixelsSearchedPerLine = 16;

/// QPainter cuts lines off so far outside the image.
constexpr int CutDistance = 1;
/// One that is cut off may leave its way by a pixel.
constexpr int Margin = CutDistance + 2;

/// Moves the end of a line along it, into the range of one coordinate. False when the line lies outside.
bool CutEnd(double& end, double& across, double other, double otherAcross, double lowest, double highest)
{
    if (end >= lowest && end <= highest)
        return true;
    const double bound = end < lowest ? lowest : highest;
    if (end < lowest ? other <= lowest : other >= highest)
        return false;
    across += (otherAcross - across) / (other - end) * (bound - end);
    end = bound;
    return true;
}

int SizeOf(const Rect& area)
{
    return area.Width() * area.Height();
}

} // namespace

void PixelCover::Begin(QSize image)
{
    m_image = image;
    m_area = Rect{0, 0, image.width(), image.height()}.Inflated(Margin, Margin);
    m_width = m_area.Width();
    m_pixels.assign(m_width * m_area.Height(), Hidden);
    for (int y = 0; y < image.height(); ++y)
        std::fill_n(PixelAt({0, y}), image.width(), 0);
    m_shown.resize(m_width);
    m_bounds = m_hiddenBelow = {};
}

void PixelCover::BeginCurve(const Rect& bounds)
{
    const int width = m_bounds.Width();
    for (int y = m_bounds.top; y < m_bounds.bottom; ++y) {
        std::uint8_t* const row = PixelAt({m_bounds.left, y});
        for (int x = 0; x < width; ++x)
            row[x] = row[x] ? Hidden : 0;
    }
    m_bounds = {std::max(bounds.left - Margin, m_area.left), std::max(bounds.top - Margin, m_area.top),
                std::min(bounds.right + Margin, m_area.right), std::min(bounds.bottom + Margin, m_area.bottom)};
    m_full = m_hidden = m_hiddenBelow;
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
    if (!(CutEnd(x1, y1, x2, y2, -CutDistance, right) && CutEnd(x2, y2, x1, y1, -CutDistance, right) &&
          CutEnd(y1, x1, y2, x2, -CutDistance, bottom) && CutEnd(y2, x2, y1, x1, -CutDistance, bottom)))
        return;
    const Rect full = m_full.Inflated(-1, -1);
    if (full.Contains({static_cast<int>(x1), static_cast<int>(y1)}) &&
        full.Contains({static_cast<int>(x2), static_cast<int>(y2)}))
        ++m_linesSpared;
    else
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
    const int start = from.y() * (1 << (FractionBits - UnitBits)) - (slope >> 1) + (lead * slope >> UnitBits);

    const std::ptrdiff_t along = steep ? m_width : 1;
    const std::ptrdiff_t across = steep ? 1 : m_width;
    std::uint8_t* pixel = PixelAt({0, 0}) + first * along;
    int row = start;
    for (int step = first; step <= last; ++step, pixel += along, row += slope)
        pixel[(row >> FractionBits) * across] |= Covered;

    if (--m_linesToSearch <= 0) {
        const int half = (last - first) / 2;
        const QPoint middle(first + half, (start + half * slope) >> FractionBits);
        FindFullArea(steep ? middle.transposed() : middle);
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
