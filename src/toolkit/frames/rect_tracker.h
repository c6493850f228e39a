#pragma once

#include "common/geometry/rect.h"

#include <optional>

class QPainter;

/// A rectangle with handles outside it, and what a drag makes of it.
class RectTracker {
public:
    /// The edges that a handle moves; all four for the rectangle itself.
    using Grip = Qt::Edges;
    static constexpr Grip Whole = Qt::LeftEdge | Qt::TopEdge | Qt::RightEdge | Qt::BottomEdge;

    /// Without `sizable` it has no handles.
    RectTracker(const Rect& rect, bool sizable) : m_rect(rect), m_sizable(sizable) {}

    std::optional<Grip> HitTest(QPoint point) const;
    Rect Dragged(Grip grip, QPoint by) const;
    void Draw(QPainter& painter) const;
    void DrawHandles(QPainter& painter) const;

    static Qt::CursorShape CursorOf(Grip grip);
    /// The outline that follows the mouse.
    static void DrawTrackerRect(QPainter& painter, const Rect& rect, bool ellipse);

private:
    QRect HandleRect(Grip handle) const;

    Rect m_rect;
    bool m_sizable;
};
