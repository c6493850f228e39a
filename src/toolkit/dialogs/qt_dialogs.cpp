#include "toolkit/dialogs/qt_dialogs.h"

#include "common/system/manual.h"
#include "toolkit/dialogs/auto_logout.h"
#include "toolkit/menus/command_registry.h"

#include <QDialog>
#include <QShortcut>

void AdoptQtDialog(QDialog& dialog, int helpTopic)
{
    new QShortcut(Qt::Key_F1, &dialog, [helpTopic] {
        helpTopic != 0 ? OpenManualAtTopic(helpTopic) : TheCommandRegistry().OpenHelpOnRunning();
    });
    CancelAtAutoLogout(dialog);
}
