#include "features/screens/ui/window/status_view.h"

#include "toolkit/controls/control_id.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/paint/widget_drawing.h"

#include <QBoxLayout>
#include <QMouseEvent>
#include <QPainter>

namespace {

constexpr int ProjectTabsHeight = 24;
constexpr int PageTabsHeight = 25;

void SetUpStrip(QTabBar& strip, int id, int height)
{
    SetControlId(strip, id);
    strip.setFocusPolicy(Qt::NoFocus);
    strip.setExpanding(false);
    strip.setFixedHeight(height);
    strip.hide();
}

} // namespace

SWTabCtrl::SWTabCtrl(QWidget* parent) : DragTabCtrl(parent)
{
    setShape(RoundedSouth);
}

void SWTabCtrl::SetTabs(const QStringList& names, int current)
{
    const QSignalBlocker quiet(this);
    // A strip always has a current tab, so "none" is a further one that cannot be seen.
    const int wanted = static_cast<int>(names.size()) + (current < 0 ? 1 : 0);
    while (count() > wanted)
        removeTab(count() - 1);
    for (int index = 0; index < wanted; ++index) {
        if (index == count())
            addTab({});
        // In this order: setTabVisible makes a hidden strip forget that it has to be laid out.
        setTabVisible(index, index < names.size());
        setTabText(index, QString(names.value(index)).replace(u'&', QStringLiteral("&&")));
    }
    setCurrentIndex(current < 0 ? wanted - 1 : current);
    update();
}

void SWTabCtrl::OnTabMoved(int source, int target)
{
    if (onMoved)
        onMoved(source, source < target ? target - 1 : target);
}

StatusView::StatusView()
    : m_projectTabs(new XTabCtrl(this)), m_pageArea(new QWidget(this)), m_pageTabs(new SWTabCtrl(this))
{
    SetUpStrip(*m_projectTabs, IdProjectTabs, ProjectTabsHeight);
    SetUpStrip(*m_pageTabs, IdPageTabs, PageTabsHeight);
    SetControlId(*m_pageArea, IdPageArea);
    m_pageArea->setBackgroundRole(QPalette::Window);
    m_pageArea->setAutoFillBackground(true);
    m_pageArea->installEventFilter(this);

    auto* column = new QVBoxLayout(this);
    column->setSpacing(0);
    column->setContentsMargins({});
    column->addWidget(m_projectTabs);
    column->addWidget(m_pageArea, 1);
    column->addWidget(m_pageTabs);
}

void StatusView::LayoutTabStrips(bool projectTabs, bool band, bool pageTabs)
{
    m_projectTabs->setVisible(projectTabs);
    m_pageTabs->setVisible(pageTabs);
    layout()->setContentsMargins(0, band && !projectTabs ? ProjectTabsHeight : 0, 0, 0);
}

void StatusView::SetBackgroundColor(Color color)
{
    QPalette colors = m_pageArea->palette();
    colors.setColor(QPalette::Window, ToQColor(color));
    m_pageArea->setPalette(colors);
}

void StatusView::OnDraw(QPainter& painter)
{
    FillGradientRect(painter, QRect(0, 0, width(), ProjectTabsHeight), DialogGradientTop(), DialogGradientBottom(),
                     Qt::Vertical);
}

bool StatusView::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Paint && drawPage) {
        QPainter painter(m_pageArea);
        drawPage(painter);
    } else if (event->type() == QEvent::MouseButtonPress && onClick) {
        if (const auto& mouse = *static_cast<QMouseEvent*>(event); mouse.button() == Qt::LeftButton)
            onClick(mouse.pos());
    }
    return false;
}
