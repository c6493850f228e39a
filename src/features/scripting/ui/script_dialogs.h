#pragma once

#include "common/connector.h"
#include "features/scripting/script_runner.h"
#include "features/scripting/script_windows.h"
#include "features/scripting/ui/dialog_universal_input.h"

/// An input dialog that a script has built.
class ScriptDialog final : public DialogUniversalInput {
public:
    using DialogUniversalInput::DialogUniversalInput;

    /// True after OK. A modeless dialog is only shown. The service has nobody to answer a modal one.
    bool Run();

    bool modeless = false;
    ScriptDialogEnd end;

protected:
    void OnOK() override;
    void OnCancel() override;
};

/// The dialogs of all scripts. They outlive the run that made them. GUI thread.
class ScriptDialogList final : public ScriptDialogs {
public:
    ~ScriptDialogList() override;

    /// Gives its number. For one that is not modeless the main window is disabled until all are removed, or the script
    /// ends.
    int Create(bool modeless);
    /// Null for an unknown number.
    ScriptDialog* Find(int number) const;
    void DialogRemove(int number) override;
    void ReleaseMainWindow() override;

private:
    std::map<int, QPointer<ScriptDialog>> m_dialogs;
    bool m_disabledMainWindow = false;
    Connection<ScriptDialogs> m_connection{*this};
};
