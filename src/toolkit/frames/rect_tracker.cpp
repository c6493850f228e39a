#include "toolkit/frames/rect_tracker.h"

#include <QPainter>

#include <algorithm>
#include <array>

namespace {

constexpr int HandleSize = 6;
constexpr int LeastSize = 4;
constexpr std::array<Qt::Edges, 8> Handles{Qt::LeftEdge | Qt::TopEdge,
                                           Qt::RightEdge | Qt::TopEdge,
                                           Qt::RightEdge | Qt::BottomEdge,
                                           Qt::LeftEdge | Qt::BottomEdge,
                                           Qt::LeftEdge,
                                           Qt::TopEdge,
                                           Qt::RightEdge,
                                           Qt::BottomEdge};

} // namespace

QRect RectTracker::HandleRect(Grip handle) const
{
    const auto place = [](int start, int end, bool atStart, bool atEnd) {
        return atStart ? start - HandleSize : atEnd ? end : (start + end - HandleSize) / 2;
    };
    return {place(m_rect.left, m_rect.right, handle.testFlag(Qt::LeftEdge), handle.testFlag(Qt::RightEdge)),
            place(m_rect.top, m_rect.bottom, handle.testFlag(Qt::TopEdge), handle.testFlag(Qt::BottomEdge)), HandleSize,
            HandleSize};
}

std::optional<RectTracker::Grip> RectTracker::HitTest(QPoint point) const
{
    for (const Grip handle : Handles) {
        if (m_sizable && HandleRect(handle).contains(point))
            return handle;
    }
    const bool inside = m_rect.Inflated(HandleSize, HandleSize).Contains({point.x(), point.y()});
    return inside ? std::optional(Whole) : std::nullopt;
}

Rect RectTracker::Dragged(Grip grip, QPoint by) const
{
    if (grip == Whole)
        return m_rect.Translated(by.x(), by.y());
    Rect rect = m_rect;
    if (grip.testFlag(Qt::LeftEdge))
        rect.left = std::min(rect.left + by.x(), rect.right - LeastSize);
    if (grip.testFlag(Qt::RightEdge))
        rect.right = std::max(rect.right + by.x(), rect.left + LeastSize);
    if (grip.testFlag(Qt::TopEdge))
        rect.top = std::min(rect.top + by.y(), rect.bottom - LeastSize);
    if (grip.testFlag(Qt::BottomEdge))
        rect.bottom = std::max(rect.bottom + by.y(), rect.top + LeastSize);
    return rect;
}

void RectTracker::Draw(QPainter& painter) const
{
    DrawTrackerRect(painter, m_rect, false);
    DrawHandles(painter);
}

void RectTracker::DrawHandles(QPainter& painter) const
{
    for (const Grip handle : Handles) {
        if (m_sizable)
            painter.fillRect(HandleRect(handle), Qt::black);
    }
}

Qt::CursorShape RectTracker::CursorOf(Grip grip)
{
    if (grip == Whole)
        return Qt::SizeAllCursor;
    if (grip == Qt::LeftEdge || grip == Qt::RightEdge)
        return Qt::SizeHorCursor;
    if (grip == Qt::TopEdge || grip == Qt::BottomEdge)
        return Qt::SizeVerCursor;
    return grip.testFlag(Qt::LeftEdge) == grip.testFlag(Qt::TopEdge) ? Qt::SizeFDiagCursor : Qt::SizeBDiagCursor;
}

void RectTracker::DrawTrackerRect(QPainter& painter, const Rect& rect, bool ellipse)
{
    // Dots on white show on any item.
    painter.setBrush(Qt::NoBrush);
    for (const QPen& pen : {QPen(Qt::white), QPen(Qt::black, 1, Qt::DotLine)}) {
        painter.setPen(pen);
        if (ellipse)
            painter.drawEllipse(rect.ToQRect());
        else
            painter.drawRect(rect.ToQRect());
    }
}
