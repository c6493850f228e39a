#include "features/screens/ui/editor/sw_tracker.h"

#include "engine/settings/program/settings.h"
#include "toolkit/paint/primitives.h"

#include <QPainter>

namespace {

constexpr int HandleSize = 6;
/// A click may slip this far without moving anything.
constexpr int Slip = 2;
constexpr int SmallestSize = 5;

int Snap(int value, int step)
{
    return (step / 2 + value) / step * step;
}

/// With its grip; the corners come first.
std::vector<std::pair<QRect, SWTracker::Grip>> HandlesOf(const QRect& rect)
{
    const QRect centres = rect.adjusted(-HandleSize, -HandleSize, 1, 1);
    const QPoint middle = centres.center();
    const auto handle = [](int x, int y, SWTracker::Grip grip) {
        return std::pair(QRect(x, y, HandleSize, HandleSize), grip);
    };
    return {handle(centres.left(), centres.top(), Qt::LeftEdge | Qt::TopEdge),
            handle(centres.right(), centres.top(), Qt::RightEdge | Qt::TopEdge),
            handle(centres.left(), centres.bottom(), Qt::LeftEdge | Qt::BottomEdge),
            handle(centres.right(), centres.bottom(), Qt::RightEdge | Qt::BottomEdge),
            handle(middle.x(), centres.top(), Qt::TopEdge),
            handle(middle.x(), centres.bottom(), Qt::BottomEdge),
            handle(centres.left(), middle.y(), Qt::LeftEdge),
            handle(centres.right(), middle.y(), Qt::RightEdge)};
}

/// The part of the distance that these edges follow.
QPoint Followed(QPoint distance, SWTracker::Grip edges)
{
    return {edges.testAnyFlags(Qt::LeftEdge | Qt::RightEdge) ? distance.x() : 0,
            edges.testAnyFlags(Qt::TopEdge | Qt::BottomEdge) ? distance.y() : 0};
}

QPoint InsidePage(QPoint point)
{
    return {std::max(point.x(), 0), std::max(point.y(), 0)};
}

} // namespace

QPoint SnapToGrid(QPoint point)
{
    const ProcessMonitorSettings settings = Settings()->processMonitor;
    return {Snap(point.x(), std::max(settings.gridX, 1)), Snap(point.y(), std::max(settings.gridY, 1))};
}

QRect SWTracker::Result::Rectangle() const
{
    return {std::min(line.x1(), line.x2()), std::min(line.y1(), line.y2()), std::abs(line.dx()), std::abs(line.dy())};
}

SWTracker::Grip SWTracker::HitTest(const QRect& rect, QPoint point)
{
    for (const auto& [handle, grip] : HandlesOf(rect)) {
        if (handle.contains(point))
            return grip;
    }
    return rect.adjusted(-HandleSize, -HandleSize, HandleSize, HandleSize).contains(point) ? Whole : Grip();
}

void SWTracker::DrawHandles(QPainter& painter, const QRect& rect, bool withHandles)
{
    const PainterState state(painter);
    painter.setPen(QPen(Qt::darkGray, 1, Qt::DotLine));
    painter.drawRect(rect.adjusted(-2, -2, 1, 1));
    for (const auto& [handle, grip] : HandlesOf(rect)) {
        if (withHandles)
            painter.fillRect(handle, Qt::black);
    }
}

Qt::CursorShape SWTracker::CursorOf(Grip grip)
{
    if (!grip || grip == Whole)
        return grip ? Qt::SizeAllCursor : Qt::ArrowCursor;
    const QPoint axes = Followed({1, 1}, grip);
    if (axes.x() == 0 || axes.y() == 0)
        return axes.x() == 0 ? Qt::SizeVerCursor : Qt::SizeHorCursor;
    return grip == Start || grip == End ? Qt::SizeFDiagCursor : Qt::SizeBDiagCursor;
}

void SWTracker::Begin(Purpose purpose, Grip grip, const QLine& line, QPoint point)
{
    m_before = line;
    m_drag = {purpose, grip, point, false, line};
}

void SWTracker::Begin(Purpose purpose, Grip grip, const QRect& rect, QPoint point)
{
    Begin(purpose, grip, QLine(rect.topLeft(), rect.bottomRight() + QPoint(1, 1)), point);
}

void SWTracker::MoveTo(QPoint point)
{
    Result& drag = *m_drag;
    const QPoint distance = point - drag.pressedAt;
    drag.moved |= distance.manhattanLength() > Slip;
    if (!drag.moved)
        return;
    const QLine free(m_before.p1() + Followed(distance, drag.grip & Start),
                     m_before.p2() + Followed(distance, drag.grip & End));
    const QPoint start = InsidePage(SnapToGrid(free.p1()));
    if (drag.grip == Whole) {
        drag.line = free.translated(start - free.p1());
    } else if (drag.purpose == Purpose::Item) {
        drag.line = {start, start + QPoint(std::max(free.dx(), SmallestSize), std::max(free.dy(), SmallestSize))};
    } else {
        drag.line = {start, InsidePage(SnapToGrid(free.p2()))};
    }
}

SWTracker::Result SWTracker::Finish(QPoint point)
{
    MoveTo(point);
    return *std::exchange(m_drag, std::nullopt);
}

void SWTracker::DrawTrackerRect(QPainter& painter) const
{
    if (!m_drag || !m_drag->moved)
        return;
    const PainterState state(painter);
    // Dashes on white show on any background.
    for (const QPen& pen : {QPen(Qt::white), QPen(Qt::black, 1, Qt::DashLine)}) {
        painter.setPen(pen);
        if (m_drag->purpose == Purpose::Line || m_drag->purpose == Purpose::NewLine)
            painter.drawLine(m_drag->line);
        else if (m_drag->purpose == Purpose::NewCircle)
            painter.drawEllipse(m_drag->Rectangle());
        else
            painter.drawRect(m_drag->Rectangle());
    }
}
