#include "common/geometry/rect.h"

#include <cstdlib>

namespace {

template <typename Rectangle>
void ExchangeCorners(Rectangle& rect, bool onlyWhenReversed)
{
    if (!onlyWhenReversed || rect.right < rect.left)
        rect = {rect.right, rect.bottom, rect.left, rect.top};
}

} // namespace

Rect CenterRect(const Rect& outer, Rect inner, Qt::Orientations directions)
{
    if (directions.testFlag(Qt::Horizontal))
        inner = inner.Translated(outer.left + (outer.Width() - inner.Width()) / 2 - inner.left, 0);
    if (directions.testFlag(Qt::Vertical))
        inner = inner.Translated(0, outer.top + (outer.Height() - inner.Height()) / 2 - inner.top);
    return inner;
}

void NormalizeRectPoints(Rect& rect, bool onlyWhenReversed)
{
    ExchangeCorners(rect, onlyWhenReversed);
}

void NormalizeRectPointsF(RectF& rect, bool onlyWhenReversed)
{
    ExchangeCorners(rect, onlyWhenReversed);
}

std::vector<Point> GetLinePoints(Point start, Point end)
{
    const double dx = end.x - start.x;
    const double dy = end.y - start.y;
    const int steps = std::max(std::abs(end.x - start.x), std::abs(end.y - start.y));

    std::vector<Point> points{start};
    for (int step = 1; step <= steps; ++step)
        points.push_back(
            {start.x + static_cast<int>(step * dx / steps), start.y + static_cast<int>(step * dy / steps)});
    return points;
}
