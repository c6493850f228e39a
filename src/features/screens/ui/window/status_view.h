#pragma once

#include "common/geometry/color.h"
#include "toolkit/bars/drag_tab_ctrl.h"
#include "toolkit/frames/x_view.h"

#include <functional>

/// The page strip. Its tabs can be dragged in the editor.
class SWTabCtrl : public DragTabCtrl {
public:
    explicit SWTabCtrl(QWidget* parent);

    /// A `current` of -1 selects none, for a jump page. Sends no signal.
    void SetTabs(const QStringList& names, int current);

    /// With the index that the page had and the one that it gets.
    std::function<void(int from, int to)> onMoved;

protected:
    void OnTabMoved(int source, int target) override;
};

/// The process view: the project tabs, below them the page area, below that the page strip. The status window bar
/// fills all three. GUI thread only.
class StatusView : public XView {
public:
    static constexpr int IdProjectTabs = 1;
    static constexpr int IdPageTabs = 2;
    static constexpr int IdPageArea = 3;

    StatusView();

    XTabCtrl& ProjectTabs() const { return *m_projectTabs; }
    SWTabCtrl& PageTabs() const { return *m_pageTabs; }
    /// Its coordinates are the design's. It is the parent of the commands' windows.
    QWidget& PageArea() const { return *m_pageArea; }

    /// With `band` the room of the project tabs stays free while they are hidden, so that a design is edited at the
    /// size at which it runs.
    void LayoutTabStrips(bool projectTabs, bool band, bool pageTabs);
    void SetBackgroundColor(Color color);

    std::function<void(QPainter&)> drawPage;
    /// A click that no command's window has taken.
    std::function<void(QPoint)> onClick;

protected:
    void OnDraw(QPainter& painter) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    XTabCtrl* m_projectTabs;
    QWidget* m_pageArea;
    SWTabCtrl* m_pageTabs;
};
