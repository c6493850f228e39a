#include "toolkit/controls/x_tool_bar.h"

#include <QGuiApplication>
#include <QMenu>
#include <QToolButton>

namespace {

constexpr QSize ImageSize{16, 16};

} // namespace

XToolBar::XToolBar(const QString& title, QWidget* parent) : QToolBar(title, parent)
{
    setIconSize(ImageSize);
    // Wayland tells nobody where a window is, so that one that was dragged off could not be docked again.
    setFloatable(!QGuiApplication::platformName().startsWith("wayland"));
}

void XToolBar::AddDropDownButton(QAction& action, QMenu& menu)
{
    if (!actions().contains(&action))
        addAction(&action);
    // On the button, not the action, which may also stand in a menu.
    if (auto* button = qobject_cast<QToolButton*>(widgetForAction(&action))) {
        button->setMenu(&menu);
        button->setPopupMode(QToolButton::MenuButtonPopup);
    }
}
