#include "features/scripting/ui/script_dialogs.h"

#include "common/system/program_state.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/style/toolkit_context.h"

namespace {

/// Qt would disable the windows that belong to it as well.
void DisableOnly(QWidget& window)
{
    QList<QWidget*> others = window.findChildren<QWidget*>();
    others.removeIf([](const QWidget* other) { return !other->isWindow() || !other->isEnabled(); });
    window.setEnabled(false);
    for (QWidget* other : others)
        other->setEnabled(true);
}

} // namespace

bool ScriptDialog::Run()
{
    ActivateDependencies();
    if (!modeless)
        return !IsServiceMode() && DoModal() == IdOk;
    show();
    return true;
}

void ScriptDialog::OnOK()
{
    PostDialogEndScript(end, true);
    DialogUniversalInput::OnOK();
}

void ScriptDialog::OnCancel()
{
    PostDialogEndScript(end, false);
    DialogUniversalInput::OnCancel();
}

ScriptDialogList::~ScriptDialogList()
{
    for (const auto& [number, dialog] : m_dialogs)
        delete dialog;
}

int ScriptDialogList::Create(bool modeless)
{
    QWidget* mainWindow = TheToolkitContext().mainFrame;
    int number = static_cast<int>(m_dialogs.size()) + 1;
    while (m_dialogs.contains(number))
        ++number;
    m_dialogs[number] = new ScriptDialog(mainWindow);
    m_dialogs[number]->modeless = modeless;
    if (!modeless && mainWindow && mainWindow->isEnabled()) {
        DisableOnly(*mainWindow);
        m_disabledMainWindow = true;
    }
    return number;
}

ScriptDialog* ScriptDialogList::Find(int number) const
{
    return m_dialogs.contains(number) ? m_dialogs.at(number).data() : nullptr;
}

void ScriptDialogList::DialogRemove(int number)
{
    delete Find(number);
    m_dialogs.erase(number);
    if (m_dialogs.empty())
        ReleaseMainWindow();
}

void ScriptDialogList::ReleaseMainWindow()
{
    QWidget* mainWindow = TheToolkitContext().mainFrame;
    if (std::exchange(m_disabledMainWindow, false) && mainWindow)
        mainWindow->setEnabled(true);
}
