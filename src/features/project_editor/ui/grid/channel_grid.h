#pragma once

#include "features/project_editor/ui/grid/grid_model.h"

#include <QTableView>

class QScrollBar;

/// The table of the configuration window. It scrolls by whole rows and columns, and its first columns stay in place.
/// What takes a dialog it leaves to the receivers of its signals, which may also close the window.
class ChannelGrid : public QTableView {
    Q_OBJECT

public:
    explicit ChannelGrid(std::shared_ptr<ConfigSession> session, QWidget* parent = nullptr);

    /// Scrolls the columns behind the fixed ones. The owner places it below the table.
    QScrollBar& ColumnScrollBar() const { return *m_columnBar; }
    /// Invalid for a hidden column.
    QModelIndex CellIndex(int position, ConfigColumn column) const;
    /// The position of the first channel that is shown.
    int TopChannel() const;

    /// Ends the editing of a cell, keeping what was typed.
    void StoreGridToChannels();
    /// Shows the channels and the column layout as they are now.
    void RefreshGrid();
    /// Makes the channel's row the current one and brings it into view.
    void SelectRow(int position);

    void scrollTo(const QModelIndex& index, ScrollHint hint = EnsureVisible) override;

signals:
    /// A button or colour cell.
    void CellPressed(int position, ConfigColumn column);
    /// The right mouse button on a Device or Channel cell.
    void ChooserRequested(int position, ConfigColumn column);
    void HeaderPressed(ConfigColumn column);
    void HeaderRightClicked(ConfigColumn column);

protected:
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    bool focusNextPrevChild(bool next) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent*) override {}
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void SetUpHeader();
    int VisibleRows() const;
    int LayoutWidth(int position) const;
    int PageStart(int lastPosition) const;
    void UpdateColumns();
    bool IsEnabled(const QModelIndex& index) const;

    bool HandleKey(const QKeyEvent& event);
    void ScrollRows(int rows);
    void MoveInRow(int step);
    void MoveInColumn(int step);
    void EnterCell(const QModelIndex& index);
    void OperateCell(const QModelIndex& index, Qt::KeyboardModifiers modifiers);

    GridModel* m_model;
    QScrollBar* m_columnBar;
    int m_fixedColumns;
    bool m_markActiveLine;
    int m_wheelRemainder = 0;
    QPersistentModelIndex m_pressed;
};
