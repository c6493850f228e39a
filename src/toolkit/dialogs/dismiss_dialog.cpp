#include "toolkit/dialogs/dismiss_dialog.h"

#include <QApplication>
#include <QWidget>

bool DismissDialog()
{
    QWidget* window =
        QApplication::activePopupWidget() ? QApplication::activePopupWidget() : QApplication::activeModalWidget();
    if (window)
        window->hide();
    return window != nullptr;
}
