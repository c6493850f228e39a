#pragma once

#include "toolkit/controls/x_tab_ctrl.h"

/// A row of tabs that the user reorders by dragging. After a move currentChanged() is sent.
class DragTabCtrl : public XTabCtrl {
public:
    using XTabCtrl::XTabCtrl;

    /// `target` is the tab before which the source goes, or the tab count for the end. False for a bad index.
    bool MoveTab(int source, int target);

    bool dragEnabled = false;

protected:
    /// Both indexes are those of before the move.
    virtual void OnTabMoved(int /*source*/, int /*target*/) {}

    void keyPressEvent(QKeyEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void UpdateDropMarker(int x);
    void ScrollTowards(int x);
    void EndDrag();

    bool IsDragging() const { return m_source >= 0; }

    int m_source = -1;
    int m_target = -1;
    int m_startX = 0;
    bool m_moved = false;
    QRect m_marker;
};
