#pragma once

#include "common/geometry/color.h"
#include "common/geometry/rect.h"

#include <QLine>
#include <QSize>

class QPainter;
class QWidget;

/// Lets the user edit a straight line in a scrollable editor. Points are given in the window's coordinates; the line
/// and its bounds are in the document's. The tracking calls are made from a mouse press and return when the button is
/// released; Escape and the right button cancel them. GUI thread only.
class CLineTracker {
public:
    enum class Part {
        Nothing = -1,
        StartHandle = 0,
        EndHandle = 1,
        Line = 2
    };

    explicit CLineTracker(int handleSize = 7, Color handleColor = 0xFF8080);

    /// Document coordinates are window coordinates plus this.
    void SetScrollOffset(QPoint offset) { m_scrollOffset = offset; }
    void SetGrid(QSize steps) { m_grid = steps.expandedTo({1, 1}); }

    /// Draws the handles while `showHandles` is set.
    void Draw(QPainter& painter, bool subtractScroll) const;
    QRect GetHandleRect(Part handle) const;
    Part HitTest(QPoint point) const;
    bool IsNearLine(QPoint point) const;
    /// Gives the window the cursor of the part under the point; false, and no change, when there is none.
    bool OnSetCursor(QWidget& window, QPoint point) const;

    /// Takes a line and tracks it from the point. True when it was dragged or the point is near it.
    bool SetLine(QWidget& window, QPoint point, const QLine& newLine, const Rect& newBounds);
    bool TrackAt(QWidget& window, QPoint point);
    /// True when the line was committed: ordered from left to right, inside the bounds and on the grid.
    bool Track(Part part, QWidget& window, QPoint point);
    /// Draws a new line from the point; false when cancelled.
    bool TrackRubberBand(QWidget& window, QPoint point);
    bool IsTracking() const { return m_tracking; }

    QPoint SnapToGrid(QPoint point) const;
    QLine SnapToGrid(const QLine& points) const;

    QLine line;
    Rect bounds; ///< The line may touch all four edges.
    bool showHandles = false;

private:
    void Commit(const QLine& before);

    int m_handleSize;
    Color m_handleColor;
    QPoint m_scrollOffset;
    QSize m_grid{5, 5};
    bool m_tracking = false;
};
