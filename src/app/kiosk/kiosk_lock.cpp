#include "app/kiosk/kiosk_lock.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QWindow>

namespace {

bool SwitchesAway(const QKeyEvent& key)
{
    switch (key.key()) {
    case Qt::Key_Escape:
        return key.modifiers().testAnyFlags(Qt::ControlModifier | Qt::AltModifier);
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
        return key.modifiers().testFlag(Qt::AltModifier);
    case Qt::Key_Meta:
    case Qt::Key_Super_L:
    case Qt::Key_Super_R:
        return true;
    default:
        return false;
    }
}

} // namespace

void KioskLock::SetKioskLock(bool on)
{
    if (std::exchange(m_locked, on) == on)
        return;
    m_window.setWindowState(m_window.windowState().setFlag(Qt::WindowFullScreen, on));
    if (on) {
        qGuiApp->installEventFilter(this);
        // The hold moves with the focus, or no dialog could be typed into.
        m_followFocus = connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, [this](QWindow* focused) {
            HoldKeyboard(focused ? focused : m_window.windowHandle());
        });
        HoldKeyboard(m_window.windowHandle());
    } else {
        qGuiApp->removeEventFilter(this);
        disconnect(m_followFocus);
        HoldKeyboard(nullptr);
    }
}

void KioskLock::HoldKeyboard(QWindow* window)
{
    if (m_holder && !window)
        m_holder->setKeyboardGrabEnabled(false);
    m_holder = window;
    if (window)
        window->setKeyboardGrabEnabled(true);
}

bool KioskLock::eventFilter(QObject*, QEvent* event)
{
    // A menu takes the keyboard while it is open, and lets go of it altogether when it closes.
    if (event->type() == QEvent::Hide)
        QMetaObject::invokeMethod(
            this, [this] { HoldKeyboard(m_holder); }, Qt::QueuedConnection);
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    return isKey && SwitchesAway(*static_cast<QKeyEvent*>(event));
}
