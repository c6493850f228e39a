#pragma once

#include <QLine>
#include <QRect>

#include <optional>

class QPainter;

/// To the nearest point of the editor's grid.
QPoint SnapToGrid(QPoint point);

/// One drag of the mouse in the screen editor, and the handles at which one begins. GUI thread only.
class SWTracker {
public:
    /// The edges that follow the mouse: all four for a move, none for a miss. A line's start is its top left corner.
    using Grip = Qt::Edges;
    static constexpr Grip Whole = Qt::LeftEdge | Qt::TopEdge | Qt::RightEdge | Qt::BottomEdge;
    static constexpr Grip Start = Qt::LeftEdge | Qt::TopEdge;
    static constexpr Grip End = Qt::RightEdge | Qt::BottomEdge;

    enum class Purpose {
        Item,
        Line,
        Group,
        RubberBand,
        NewRectangle,
        NewCircle,
        NewLine
    };

    struct Result {
        Purpose purpose = Purpose::Item;
        Grip grip;
        QPoint pressedAt;
        bool moved = false;
        QLine line; ///< snapped; of a rectangle, from its top left to just outside its bottom right corner

        QRect Rectangle() const;
    };

    /// The handles lie outside the rectangle.
    static Grip HitTest(const QRect& rect, QPoint point);
    static void DrawHandles(QPainter& painter, const QRect& rect, bool withHandles);
    static Qt::CursorShape CursorOf(Grip grip);

    void Begin(Purpose purpose, Grip grip, const QLine& line, QPoint point);
    void Begin(Purpose purpose, Grip grip, const QRect& rect, QPoint point);
    void MoveTo(QPoint point);
    Result Finish(QPoint point);
    void Cancel() { m_drag.reset(); }
    bool IsTracking() const { return m_drag.has_value(); }
    void DrawTrackerRect(QPainter& painter) const;

private:
    std::optional<Result> m_drag;
    QLine m_before;
};
