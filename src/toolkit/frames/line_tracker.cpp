#include "toolkit/frames/line_tracker.h"

#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/widget_drawing.h"

#include <QApplication>
#include <QEventLoop>
#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <QScopedValueRollback>
#include <QWidget>

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

constexpr double NearDistance = 4;
constexpr double ShortestSquaredLength = 2;

/// Shows the line over the editor while it is dragged.
class RubberLine : public QWidget {
public:
    explicit RubberLine(QWidget& window) : QWidget(&window)
    {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        setGeometry(window.rect());
        show();
    }

    void SetLine(const QLine& line)
    {
        m_line = line;
        update();
    }

protected:
    void paintEvent(QPaintEvent* /*event*/) override
    {
        if (m_line.isNull())
            return;
        QPainter painter(this);
        painter.setPen(Qt::white); // Black on white shows on any ground.
        painter.drawLine(m_line);
        painter.setPen(QPen(Qt::black, 1, Qt::DashLine));
        painter.drawLine(m_line);
    }

private:
    QLine m_line;
};

/// Follows the mouse until the left button is released.
class DragLoop : public QEventLoop {
public:
    /// `follow` takes each position and gives the line to show, both in the window's coordinates.
    DragLoop(QWidget& window, std::function<QLine(QPoint)> follow)
        : m_window(window), m_follow(std::move(follow)), m_rubber(new RubberLine(window))
    {
        connect(&window, &QObject::destroyed, this, [this] { exit(Cancelled); });
        qApp->installEventFilter(this);
    }

    ~DragLoop() override { delete m_rubber; }

    /// False when the user cancelled.
    bool Run() { return exec() == Released; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override
    {
        if (!watched->isWidgetType() || m_rubber.isNull())
            return false;
        switch (event->type()) {
        case QEvent::MouseMove:
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonRelease:
            OnMouse(*static_cast<QWidget*>(watched), *static_cast<QMouseEvent*>(event));
            return true;
        case QEvent::KeyPress:
            if (static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape)
                exit(Cancelled);
            return true;
        case QEvent::WindowDeactivate:
        case QEvent::Hide:
            if (watched == &m_window) // The release will never come.
                exit(Released);
            return false;
        default:
            return false;
        }
    }

private:
    enum Outcome {
        Released,
        Cancelled
    };

    void OnMouse(const QWidget& receiver, const QMouseEvent& event)
    {
        if (event.type() == QEvent::MouseButtonPress && event.button() == Qt::RightButton) {
            exit(Cancelled);
            return;
        }
        m_rubber->SetLine(m_follow(m_window.mapFromGlobal(receiver.mapToGlobal(event.position().toPoint()))));
        if (event.type() == QEvent::MouseButtonRelease && event.button() == Qt::LeftButton)
            exit(Released);
    }

    QWidget& m_window;
    std::function<QLine(QPoint)> m_follow;
    QPointer<RubberLine> m_rubber;
};

QLine LeftToRight(const QLine& line)
{
    return line.x1() > line.x2() ? QLine(line.p2(), line.p1()) : line;
}

} // namespace

CLineTracker::CLineTracker(int handleSize, Color handleColor) : m_handleSize(handleSize), m_handleColor(handleColor) {}

void CLineTracker::Draw(QPainter& painter, bool subtractScroll) const
{
    if (!showHandles)
        return;
    for (const Part handle : {Part::StartHandle, Part::EndHandle}) {
        const QRect rect = GetHandleRect(handle).translated(subtractScroll ? -m_scrollOffset : QPoint());
        painter.fillRect(rect, ToQColor(m_handleColor));
        DrawFrameInside(painter, rect, Qt::black);
    }
}

QRect CLineTracker::GetHandleRect(Part handle) const
{
    if (handle != Part::StartHandle && handle != Part::EndHandle)
        return {};
    const QPoint center = handle == Part::StartHandle ? line.p1() : line.p2();
    return {center.x() - m_handleSize / 2, center.y() - m_handleSize / 2, m_handleSize, m_handleSize};
}

CLineTracker::Part CLineTracker::HitTest(QPoint point) const
{
    for (const Part handle : {Part::StartHandle, Part::EndHandle}) {
        if (GetHandleRect(handle).contains(point + m_scrollOffset))
            return handle;
    }
    return IsNearLine(point) ? Part::Line : Part::Nothing;
}

bool CLineTracker::IsNearLine(QPoint point) const
{
    const QPointF direction = line.p2() - line.p1();
    const QPointF fromStart = point + m_scrollOffset - line.p1();
    const double squaredLength = QPointF::dotProduct(direction, direction);
    const double along =
        squaredLength <= ShortestSquaredLength ? 0 : QPointF::dotProduct(fromStart, direction) / squaredLength;
    const QPointF offset = fromStart - std::clamp(along, 0.0, 1.0) * direction;
    return std::hypot(offset.x(), offset.y()) < NearDistance;
}

bool CLineTracker::OnSetCursor(QWidget& window, QPoint point) const
{
    const Part part = HitTest(point);
    if (part == Part::Nothing)
        return false;
    if (part == Part::Line)
        window.setCursor(Qt::SizeAllCursor);
    else
        window.setCursor(part == Part::StartHandle ? Qt::SizeFDiagCursor : Qt::SizeBDiagCursor);
    return true;
}

bool CLineTracker::SetLine(QWidget& window, QPoint point, const QLine& newLine, const Rect& newBounds)
{
    line = newLine;
    bounds = newBounds;
    return TrackAt(window, point) || IsNearLine(point);
}

bool CLineTracker::TrackAt(QWidget& window, QPoint point)
{
    return Track(HitTest(point), window, point);
}

bool CLineTracker::Track(Part part, QWidget& window, QPoint point)
{
    if (part == Part::Nothing || m_tracking || QWidget::mouseGrabber())
        return false;
    const QScopedValueRollback tracking(m_tracking, true);
    const QLine before = line;
    DragLoop loop(window, [&](QPoint position) {
        const QPoint target = position + m_scrollOffset;
        const QPoint end(std::max(0, target.x()), std::max(0, target.y()));
        if (part == Part::StartHandle)
            line.setP1(end);
        else if (part == Part::EndHandle)
            line.setP2(end);
        else
            line = before.translated(position - point);
        return (part == Part::Line ? SnapToGrid(line) : line).translated(-m_scrollOffset);
    });
    if (!loop.Run()) {
        line = before;
        return false;
    }
    Commit(before);
    return true;
}

void CLineTracker::Commit(const QLine& before)
{
    line = LeftToRight(line);
    if (line.x1() > bounds.right || line.y1() > bounds.bottom || line.x2() < bounds.left || line.y2() < bounds.top)
        line = before;
    const auto inside = [this](QPoint point) {
        return QPoint(std::max(bounds.left, std::min(point.x(), bounds.right)),
                      std::max(bounds.top, std::min(point.y(), bounds.bottom)));
    };
    line = SnapToGrid(QLine(inside(line.p1()), inside(line.p2())));
}

bool CLineTracker::TrackRubberBand(QWidget& window, QPoint point)
{
    if (m_tracking || QWidget::mouseGrabber())
        return false;
    const QScopedValueRollback tracking(m_tracking, true);
    QLine drawn = SnapToGrid(QLine(point, point));
    DragLoop loop(window, [&](QPoint position) {
        drawn.setP2(SnapToGrid(position));
        return drawn;
    });
    if (!loop.Run())
        return false;
    line = LeftToRight(drawn).translated(m_scrollOffset);
    return true;
}

QPoint CLineTracker::SnapToGrid(QPoint point) const
{
    return {point.x() / m_grid.width() * m_grid.width(), point.y() / m_grid.height() * m_grid.height()};
}

QLine CLineTracker::SnapToGrid(const QLine& points) const
{
    return {SnapToGrid(points.p1()), SnapToGrid(points.p2())};
}
