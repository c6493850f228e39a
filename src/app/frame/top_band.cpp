#include "app/frame/top_band.h"

#include <QEvent>
#include <QMainWindow>
#include <QToolBar>

TopBand::TopBand(QMainWindow& frame, QToolBar& mainToolBar) : CTopBarWnd(&frame), m_frame(frame)
{
    setObjectName("TopBar");
    excludedWindow = &mainToolBar;
    frame.installEventFilter(this);
    Watch(mainToolBar);
}

void TopBand::Watch(QToolBar& bar)
{
    m_bars += &bar;
    bar.installEventFilter(this);
}

bool TopBand::eventFilter(QObject* /*watched*/, QEvent* event)
{
    switch (event->type()) {
    case QEvent::Move:
    case QEvent::Resize:
    case QEvent::Show:
    case QEvent::Hide:
    case QEvent::LayoutRequest:
        // Not in the middle of the main window's layout.
        if (!std::exchange(m_arrangePending, true))
            QMetaObject::invokeMethod(this, &TopBand::Arrange, Qt::QueuedConnection);
        break;
    default:
        break;
    }
    return false;
}

bool TopBand::IsAtTop(QToolBar& bar) const
{
    return !bar.isFloating() && m_frame.toolBarArea(&bar) == Qt::TopToolBarArea;
}

void TopBand::Arrange()
{
    m_arrangePending = false;
    m_bars.removeAll(nullptr);
    QRect rows;
    for (QToolBar* bar : std::as_const(m_bars)) {
        bar->setMaximumWidth(IsAtTop(*bar) ? bar->sizeHint().width() : QWIDGETSIZE_MAX);
        if (IsAtTop(*bar) && !bar->isHidden())
            rows |= bar->geometry();
    }
    setGeometry(0, rows.top(), m_frame.width(), rows.height());
    lower();
    update();
}
