#include "toolkit/trees/drag_drop_tree_ctrl.h"

#include "toolkit/trees/tree_helpers.h"

#include <QApplication>
#include <QGraphicsOpacityEffect>
#include <QKeyEvent>
#include <QLabel>
#include <QPainter>
#include <QScrollBar>
#include <QTimer>

namespace {

constexpr double DragImageOpacity = 0.6;
constexpr int DropHighlightAlpha = 90;

bool CanExpand(const QTreeWidgetItem* item)
{
    return item && item->childCount() > 0 && !item->isExpanded();
}

} // namespace

CDragDropTreeCtrl::CDragDropTreeCtrl(QWidget* parent) : XTreeCtrl(parent), m_hoverTimer(new QTimer(this))
{
    connect(m_hoverTimer, &QTimer::timeout, this, &CDragDropTreeCtrl::OnHoverTimer);
}

bool CDragDropTreeCtrl::MoveItem(QTreeWidgetItem* target, QTreeWidgetItem* dragged, DropMode mode)
{
    int position = Last;
    if (target == dragged || IsAncestor(target, dragged) || !PrepareDrop(target, dragged, position))
        return false;
    QTreeWidgetItem* copy = InsertCopy(dragged, target, position);
    CopyChildren(copy, dragged, mode);
    setCurrentItem(copy);
    AfterItemCopied(copy, dragged, mode);
    return true;
}

bool CDragDropTreeCtrl::MoveAndDelete(QTreeWidgetItem* target, QTreeWidgetItem* dragged)
{
    if (!MoveItem(target, dragged, DropMode::Move))
        return false;
    DeleteTrackedItem(dragged);
    return true;
}

void CDragDropTreeCtrl::CopyChildren(QTreeWidgetItem* newParent, QTreeWidgetItem* source, DropMode mode)
{
    for (int index = 0; index < source->childCount(); ++index) {
        QTreeWidgetItem* child = source->child(index);
        QTreeWidgetItem* copy = InsertCopy(child, newParent, Last);
        AfterItemCopied(copy, child, mode);
        CopyChildren(copy, child, mode);
    }
}

void CDragDropTreeCtrl::AfterItemCopied(QTreeWidgetItem* copy, QTreeWidgetItem* source, DropMode)
{
    copy->setData(0, Qt::UserRole, source->data(0, Qt::UserRole));
}

void CDragDropTreeCtrl::mousePressEvent(QMouseEvent* event)
{
    if (IsDragging()) {
        EndDrag();
        return;
    }
    XTreeCtrl::mousePressEvent(event);
    m_pressPoint = event->position().toPoint();
    const bool mayDrag = event->button() == Qt::LeftButton && !options.Has(TreeOption::ReadOnly);
    m_dragged = indexFromItem(mayDrag ? ItemAtLabel(m_pressPoint) : nullptr);
}

void CDragDropTreeCtrl::mouseMoveEvent(QMouseEvent* event)
{
    XTreeCtrl::mouseMoveEvent(event);
    const QPoint point = event->position().toPoint();
    if (!IsDragging() && m_dragged.isValid() && event->buttons().testFlag(Qt::LeftButton) &&
        (point - m_pressPoint).manhattanLength() >= QApplication::startDragDistance())
        BeginDrag();
    if (IsDragging())
        ContinueDrag(point);
}

void CDragDropTreeCtrl::mouseReleaseEvent(QMouseEvent* event)
{
    XTreeCtrl::mouseReleaseEvent(event);
    QTreeWidgetItem* dragged = IsDragging() ? itemFromIndex(m_dragged) : nullptr;
    EndDrag();
    if (QTreeWidgetItem* target = itemAt(event->position().toPoint()); target && dragged)
        Drop(target, dragged);
}

void CDragDropTreeCtrl::keyPressEvent(QKeyEvent* event)
{
    if (!IsDragging())
        XTreeCtrl::keyPressEvent(event);
    else if (event->key() == Qt::Key_Escape)
        EndDrag();
}

void CDragDropTreeCtrl::focusOutEvent(QFocusEvent* event)
{
    EndDrag();
    XTreeCtrl::focusOutEvent(event);
}

void CDragDropTreeCtrl::drawRow(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    XTreeCtrl::drawRow(painter, option, index);
    if (index == m_dropTarget) {
        QColor highlight = palette().color(QPalette::Highlight);
        highlight.setAlpha(DropHighlightAlpha);
        painter->fillRect(visualRect(index), highlight);
    }
}

QTreeWidgetItem* CDragDropTreeCtrl::InsertCopy(QTreeWidgetItem* source, QTreeWidgetItem* parent, int position)
{
    QTreeWidgetItem* copy =
        InsertItemImage(source->text(0), GetItemImage(source), GetSelectedItemImage(source), parent, position);
    SetItemBold(copy, IsItemBold(source));
    return copy;
}

void CDragDropTreeCtrl::BeginDrag()
{
    QTreeWidgetItem* item = itemFromIndex(m_dragged);
    if (!item->parent() || !CanDrag(item)) {
        m_dragged = QPersistentModelIndex();
        return;
    }
    CancelPendingSelection();
    QRect label = visualRect(m_dragged);
    label.setWidth(std::min(label.width(), sizeHintForIndex(m_dragged).width()));
    m_hotSpot = {std::min(m_pressPoint.x() - label.left(), label.width()), m_pressPoint.y() - label.top()};
    const QPixmap picture = viewport()->grab(label);

    // A child of the tree, not of the viewport, with which it would scroll.
    m_dragImage = new QLabel(this);
    m_dragImage->setAttribute(Qt::WA_TransparentForMouseEvents);
    m_dragImage->setPixmap(picture);
    auto* translucent = new QGraphicsOpacityEffect;
    translucent->setOpacity(DragImageOpacity);
    m_dragImage->setGraphicsEffect(translucent);
    m_dragImage->show();
}

void CDragDropTreeCtrl::ContinueDrag(QPoint point)
{
    m_cursor = point;
    m_dragImage->move(viewport()->mapToParent(point - m_hotSpot));
    const QTreeWidgetItem* target = HighlightDropTarget();
    m_hoverTimer->stop();
    if (ScrollDirection() != 0 || CanExpand(target))
        m_hoverTimer->start(hoverDelay);
}

void CDragDropTreeCtrl::EndDrag()
{
    m_dragged = QPersistentModelIndex();
    if (!IsDragging())
        return;
    m_hoverTimer->stop();
    delete std::exchange(m_dragImage, nullptr);
    m_dropTarget = QPersistentModelIndex();
    viewport()->unsetCursor();
    viewport()->update();
}

void CDragDropTreeCtrl::Drop(QTreeWidgetItem* target, QTreeWidgetItem* dragged)
{
    QTreeWidgetItem* oldParent = dragged->parent();
    if (!CanDropOn(target, dragged) || target == dragged || target == oldParent || IsAncestor(target, dragged))
        return;
    const DropMode mode = GetDropMode();
    if (mode == DropMode::Refuse)
        return;

    const QString text = dragged->text(0);
    TreeItems items = CollectSiblings(dragged, true);
    items.insert(items.begin(), dragged);
    for (QTreeWidgetItem* item : items)
        mode == DropMode::Move ? MoveAndDelete(target, item) : MoveItem(target, item, mode);
    SortChildren(target);
    clearSelection();
    OnItemDropped(target, oldParent, text, mode);
}

QTreeWidgetItem* CDragDropTreeCtrl::HighlightDropTarget()
{
    QTreeWidgetItem* dragged = itemFromIndex(m_dragged);
    QTreeWidgetItem* target = itemAt(m_cursor);
    if (!dragged || (target && !CanDropOn(target, dragged)))
        target = nullptr;
    m_dropTarget = indexFromItem(target);
    viewport()->setCursor(target ? cursor() : QCursor(Qt::ForbiddenCursor));
    viewport()->update();
    return target;
}

int CDragDropTreeCtrl::ScrollDirection() const
{
    const int height = viewport()->height();
    if (m_cursor.y() >= 0 && m_cursor.y() <= scrollMargin)
        return -1;
    return m_cursor.y() >= height - scrollMargin && m_cursor.y() <= height ? 1 : 0;
}

void CDragDropTreeCtrl::OnHoverTimer()
{
    QScrollBar& bar = *verticalScrollBar();
    const int before = bar.value();
    bar.setValue(before + ScrollDirection() * bar.singleStep());
    if (bar.value() != before) {
        m_hoverTimer->start(scrollInterval);
        HighlightDropTarget();
        return;
    }
    m_hoverTimer->stop();
    if (QTreeWidgetItem* item = itemAt(m_cursor); CanExpand(item))
        item->setExpanded(true);
}
