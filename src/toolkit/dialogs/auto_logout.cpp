#include "toolkit/dialogs/auto_logout.h"

#include <QDialog>
#include <QTimer>

#include <chrono>

void CancelAtAutoLogout(QDialog& dialog)
{
    if (AutoLogoutState() == AutoLogout::Off)
        return;
    auto* timer = new QTimer(&dialog);
    QObject::connect(timer, &QTimer::timeout, &dialog, [&dialog] {
        if (AutoLogoutState() == AutoLogout::Expired && dialog.isVisible())
            dialog.reject();
    });
    timer->start(std::chrono::seconds(1));
}
