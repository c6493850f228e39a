#include "toolkit/controls/x_tab_ctrl.h"

#include "toolkit/style/control_look.h"

#include <QPainter>

XTabCtrl::XTabCtrl(QWidget* parent) : QTabBar(parent)
{
    setExpanding(false);
    setUsesScrollButtons(true);
}

void XTabCtrl::paintEvent(QPaintEvent* event)
{
    QPainter(this).fillRect(rect(), solidBackground ? *solidBackground : DialogGradient(rect()));
    QTabBar::paintEvent(event);
}
