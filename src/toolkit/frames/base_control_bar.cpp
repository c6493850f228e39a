#include "toolkit/frames/base_control_bar.h"

#include "toolkit/frames/x_view.h"

#include <QBoxLayout>
#include <QMainWindow>
#include <QTimer>

namespace {

constexpr int SmallestSize = 15;

} // namespace

BaseControlBar::BaseControlBar(std::unique_ptr<XView> view, int controlId, QMainWindow& mainFrame)
    : CViewBar(std::move(view), {}, controlId, &mainFrame), m_mainFrame(mainFrame)
{
    setFeatures(NoDockWidgetFeatures);
    setTitleBarWidget(new QWidget(this));
    // Without a layout it would claim a height of -1.
    (new QHBoxLayout(titleBarWidget()))->setContentsMargins({});
    toggleViewAction()->setVisible(false);
    hide();
}

void BaseControlBar::Dock(Qt::DockWidgetArea side, int size, std::optional<int> maximum)
{
    const bool wasHidden = isHidden();
    Undock();
    size = std::clamp(size, SmallestSize, std::clamp(maximum.value_or(size), SmallestSize, QWIDGETSIZE_MAX));
    const int least = maximum ? SmallestSize : size;
    const int most = std::clamp(maximum.value_or(size), size, QWIDGETSIZE_MAX);
    m_direction = side == Qt::TopDockWidgetArea || side == Qt::BottomDockWidgetArea ? Qt::Vertical : Qt::Horizontal;
    if (m_direction == Qt::Vertical) {
        widget()->setMinimumHeight(least);
        widget()->setMaximumHeight(most);
    } else {
        widget()->setMinimumWidth(least);
        widget()->setMaximumWidth(most);
    }
    m_wantedSize = size;
    // Beside, not among, the other bars of that side.
    m_mainFrame.addDockWidget(side, this, m_direction);
    setHidden(wasHidden);
}

void BaseControlBar::Undock()
{
    m_mainFrame.removeDockWidget(this);
    m_wantedSize.reset();
    widget()->setMinimumSize(SmallestSize, SmallestSize);
    widget()->setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
}

void BaseControlBar::showEvent(QShowEvent* event)
{
    CViewBar::showEvent(event);
    QTimer::singleShot(0, this, &BaseControlBar::ApplyWantedSize);
    if (m_wantedSize)
        m_mainFrame.resizeDocks({this}, {*m_wantedSize}, m_direction);
}

void BaseControlBar::ApplyWantedSize()
{
    if (m_wantedSize && isVisible())
        m_mainFrame.resizeDocks({this}, {*std::exchange(m_wantedSize, std::nullopt)}, m_direction);
}
