#pragma once

#include <QPointer>
#include <QWidget>

/// Keeps an operator inside the program: its window covers the screen and its windows hold the keyboard, so the
/// desktop's shortcuts do not reach the desktop. The lock ends with the process, also with a crash. GUI thread only.
class KioskLock : public QObject {
public:
    explicit KioskLock(QWidget& mainWindow) : m_window(mainWindow) {}
    ~KioskLock() override { HoldKeyboard(nullptr); }

    void SetKioskLock(bool on);
    bool IsLocked() const { return m_locked; }

protected:
    /// Swallows the keys that would switch away from the program.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void HoldKeyboard(QWindow* window);

    QWidget& m_window;
    bool m_locked = false;
    QMetaObject::Connection m_followFocus;
    QPointer<QWindow> m_holder;
};
