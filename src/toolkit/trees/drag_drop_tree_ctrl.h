#pragma once

#include "toolkit/trees/x_tree_ctrl.h"

class QLabel;
class QTimer;

enum class DropMode {
    Refuse = 0,
    Move = 1,
    Copy = 2
};

/// A tree whose items (not those of the top level) can be dragged onto others, with their subtrees and their
/// highlighted siblings. Escape and the right button cancel the drag.
class CDragDropTreeCtrl : public XTreeCtrl {
public:
    explicit CDragDropTreeCtrl(QWidget* parent = nullptr);

    /// Puts a copy of `dragged` and its subtree under `target` and selects it. False if refused.
    bool MoveItem(QTreeWidgetItem* target, QTreeWidgetItem* dragged, DropMode mode);
    /// MoveItem, after which the original is deleted.
    bool MoveAndDelete(QTreeWidgetItem* target, QTreeWidgetItem* dragged);
    void CopyChildren(QTreeWidgetItem* newParent, QTreeWidgetItem* source, DropMode mode);

    bool IsDragging() const { return m_dragImage != nullptr; }

    /// Milliseconds the cursor must rest before the tree scrolls or a target expands.
    int hoverDelay = 500;
    int scrollMargin = 10;
    int scrollInterval = 200;

protected:
    virtual bool PrepareDrop(QTreeWidgetItem* /*target*/, QTreeWidgetItem* /*dragged*/, int& /*position*/)
    {
        return true;
    }
    /// `target` is never null.
    virtual bool CanDropOn(QTreeWidgetItem* /*target*/, QTreeWidgetItem* /*dragged*/) { return true; }
    virtual bool CanDrag(QTreeWidgetItem* /*item*/) { return true; }
    /// Gives the copy the source's item data.
    virtual void AfterItemCopied(QTreeWidgetItem* copy, QTreeWidgetItem* source, DropMode mode);
    virtual DropMode GetDropMode() { return DropMode::Move; }
    virtual void OnItemDropped(QTreeWidgetItem* /*target*/, QTreeWidgetItem* /*oldParent*/, const QString& /*text*/,
                               DropMode /*mode*/)
    {
    }

    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
    QTreeWidgetItem* InsertCopy(QTreeWidgetItem* source, QTreeWidgetItem* parent, int position);
    void BeginDrag();
    void ContinueDrag(QPoint point);
    void EndDrag();
    void Drop(QTreeWidgetItem* target, QTreeWidgetItem* dragged);
    QTreeWidgetItem* HighlightDropTarget();
    int ScrollDirection() const;
    void OnHoverTimer();

    // Indexes rather than items, which the owner may delete during a drag.
    QPersistentModelIndex m_dragged;
    QPersistentModelIndex m_dropTarget;
    QPoint m_pressPoint;
    QPoint m_cursor;
    QPoint m_hotSpot;
    QLabel* m_dragImage = nullptr;
    QTimer* m_hoverTimer;
};
