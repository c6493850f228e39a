#pragma once

// Points and rectangles as they are stored. Any thread.

#include <QRect>

#include <vector>

struct Point {
    int x = 0;
    int y = 0;

    bool operator==(const Point&) const = default;
};

/// Excludes its right and bottom edge, unlike QRect's right() and bottom().
struct Rect {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;

    constexpr int Width() const { return right - left; }
    constexpr int Height() const { return bottom - top; }
    constexpr bool IsEmpty() const { return right <= left || bottom <= top; }
    constexpr bool Contains(Point p) const { return p.x >= left && p.x < right && p.y >= top && p.y < bottom; }
    constexpr Rect Translated(int dx, int dy) const { return {left + dx, top + dy, right + dx, bottom + dy}; }
    constexpr Rect Inflated(int dx, int dy) const { return {left - dx, top - dy, right + dx, bottom + dy}; }

    /// Both cover the same pixels.
    constexpr QRect ToQRect() const { return {left, top, Width(), Height()}; }
    static constexpr Rect FromQRect(const QRect& r) { return {r.x(), r.y(), r.x() + r.width(), r.y() + r.height()}; }

    bool operator==(const Rect&) const = default;
};

struct RectF {
    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;

    bool operator==(const RectF&) const = default;
};

/// The inner rectangle, moved to the middle of the outer one in the given directions.
[[nodiscard]] Rect CenterRect(const Rect& outer, Rect inner,
                              Qt::Orientations directions = Qt::Horizontal | Qt::Vertical);

/// Exchanges the two corners, as the ends of a line; with `onlyWhenReversed` only if the second lies to the left.
void NormalizeRectPoints(Rect& rect, bool onlyWhenReversed);
void NormalizeRectPointsF(RectF& rect, bool onlyWhenReversed);

/// The pixels of a line, both ends included.
std::vector<Point> GetLinePoints(Point start, Point end);
