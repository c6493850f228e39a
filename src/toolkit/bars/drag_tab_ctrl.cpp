#include "toolkit/bars/drag_tab_ctrl.h"

#include <QMouseEvent>
#include <QPainter>
#include <QToolButton>

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int DragThreshold = 5;
constexpr int MarkerWidth = 2;
constexpr QColor MarkerColor(0, 102, 204);

} // namespace

bool DragTabCtrl::MoveTab(int source, int target)
{
    if (source < 0 || source >= count() || target < 0 || target > count())
        return false;
    if (source == target)
        return true;

    const int index = source < target ? target - 1 : target;
    {
        // The owner is to hear of the new page only when the hook has reordered its pages.
        const QSignalBlocker quiet(this);
        moveTab(source, index);
        setCurrentIndex(index);
    }
    OnTabMoved(source, target);
    update();
    emit currentChanged(index);
    return true;
}

void DragTabCtrl::keyPressEvent(QKeyEvent* event)
{
    if (IsDragging() && event->key() == Qt::Key_Escape)
        EndDrag();
    else
        XTabCtrl::keyPressEvent(event);
}

void DragTabCtrl::mousePressEvent(QMouseEvent* event)
{
    EndDrag();
    if (!dragEnabled || event->button() != Qt::LeftButton) {
        XTabCtrl::mousePressEvent(event);
        return;
    }
    const QPoint point = event->position().toPoint();
    m_source = m_target = tabAt(point);
    m_startX = point.x();
}

void DragTabCtrl::mouseMoveEvent(QMouseEvent* event)
{
    if (!event->buttons().testFlag(Qt::LeftButton))
        EndDrag();
    if (!IsDragging()) {
        XTabCtrl::mouseMoveEvent(event);
        return;
    }
    const int x = event->position().toPoint().x();
    m_moved = m_moved || std::abs(x - m_startX) > DragThreshold;
    if (m_moved) {
        ScrollTowards(x);
        UpdateDropMarker(x);
    }
}

void DragTabCtrl::mouseReleaseEvent(QMouseEvent* event)
{
    if (!IsDragging() || event->button() != Qt::LeftButton) {
        XTabCtrl::mouseReleaseEvent(event);
        return;
    }
    const int source = m_source;
    const bool moved = m_moved;
    EndDrag();
    if (moved)
        MoveTab(source, m_target);
    else
        setCurrentIndex(source);
}

void DragTabCtrl::paintEvent(QPaintEvent* event)
{
    XTabCtrl::paintEvent(event);
    if (!m_marker.isEmpty())
        QPainter(this).fillRect(m_marker, MarkerColor);
}

void DragTabCtrl::UpdateDropMarker(int x)
{
    const int hit = tabAt({x, tabRect(0).center().y()});
    m_target = hit >= 0 ? hit : std::min(m_target, count() - 1);
    const QRect tab = tabRect(m_target);
    const int right = tab.x() + tab.width();
    const bool behind = x >= right - tab.width() / 2;
    m_marker = QRect((behind ? right : tab.x()) - 1, tab.top(), MarkerWidth, tab.height());
    if (behind)
        ++m_target;
    update();
}

void DragTabCtrl::ScrollTowards(int x)
{
    if (x >= 0 && x < width())
        return;
    for (QToolButton* arrow : findChildren<QToolButton*>()) {
        if (arrow->isVisible() && arrow->arrowType() == (x < 0 ? Qt::LeftArrow : Qt::RightArrow))
            arrow->click();
    }
}

void DragTabCtrl::EndDrag()
{
    if (!IsDragging())
        return;
    m_source = -1;
    m_moved = false;
    m_marker = {};
    update();
}
