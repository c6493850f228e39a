#pragma once

#include "common/connector.h"
#include "toolkit/dialogs/window_prompts.h"

#include <QApplication>
#include <QDialog>
#include <QMenu>
#include <QPointer>
#include <QTest>
#include <QTimer>

#include <gtest/gtest.h>

#include <functional>

/// Leaves every dialog as soon as it opens, and counts what he was shown. One that he cannot leave fails the test.
class ImpatientUser : public WindowPrompts {
public:
    ImpatientUser()
    {
        m_timer.callOnTimeout([this] { LeaveDialog(); });
        m_timer.start(1);
    }

    bool OpenWithDesktop(const QString&) override { return ++responses > 0; }

    int responses = 0;
    /// Uses the next menu that pops up, once.
    std::function<void(QMenu& menu)> onMenu;
    /// The same with the next dialog.
    std::function<void(QDialog& dialog)> onDialog;
    /// Presses OK instead of Cancel, in the first dialog only.
    bool confirmsOnce = false;

private:
    void LeaveDialog()
    {
        QWidget* window = QApplication::activePopupWidget();
        window = window ? window : QApplication::activeModalWidget();
        if (!window || m_left.contains(window))
            return;
        ++responses;
        m_left += window;
        // Not from the timer's slot, which could not fire again for a question that leaving brings up.
        QTimer::singleShot(0, &m_timer, [this, window = m_left.last()] {
            if (auto* menu = qobject_cast<QMenu*>(window); menu && onMenu)
                std::exchange(onMenu, {})(*menu);
            auto* dialog = qobject_cast<QDialog*>(window);
            if (dialog && onDialog)
                std::exchange(onDialog, {})(*dialog);
            if (dialog && std::exchange(confirmsOnce, false))
                QTest::keyClick(dialog, Qt::Key_Return);
            else if (window)
                window->close();
            if (!dialog || !window || !window->isVisible())
                m_refusals = 0;
            else if (++m_refusals == MostRefusals)
                Force(*dialog);
            m_left.removeAll(window);
        });
    }

    static void Force(QDialog& dialog)
    {
        ADD_FAILURE() << "cannot be left: " << qPrintable(dialog.windowTitle());
        dialog.done(QDialog::Rejected);
    }

    static constexpr int MostRefusals = 100;

    int m_refusals = 0; ///< one after another
    QTimer m_timer;
    QList<QPointer<QWidget>> m_left;
    Connection<Prompts> m_connection{*this};
};
