#pragma once

#include "common/connector.h"
#include "features/screens/status_window_events.h"
#include "features/scripting/script_windows.h"
#include "features/scripting/ui/script_dialogs.h"
#include "toolkit/dialogs/request_dialog.h"
#include "workbench/main/command_lock.h"

#include <QApplication>

#include <memory>

/// The windows of scripts, connected while this lives. GUI thread.
class ScriptingFeature final : public ScriptWindows, public StatusWindowEvents {
public:
    /// Adds the methods that need widgets.
    ScriptingFeature();

    bool EditConfiguration(const CProject& project, const std::function<void(ConfigSession&)>& change) override;

    /// In place of the one that is open. Each press of a button starts the script file, if one is named.
    void OpenRequestWindow(const RequestPrompt& prompt, const QString& script = {});
    /// Null while none is open.
    XReqDialog* RequestWindow() const { return m_requestWindow.get(); }
    void CloseRequestWindow() override { m_requestWindow.reset(); }
    const QWidget* ModalBox() override { return QApplication::activeModalWidget(); }
    bool AwaitUser() override { return m_requestWindow || ModalBox(); }
    void LockCommands(bool locked) override { locked ? void(m_commandLock.emplace()) : m_commandLock.reset(); }
    std::optional<QString> ChoosePrinter() override;

    ScriptDialogList dialogs;

    void RaiseStatusWindowEvent(const std::array<int, 4>& values) override;

private:
    std::unique_ptr<XReqDialog> m_requestWindow;
    std::optional<CommandLock> m_commandLock;
    Connection<ScriptWindows> m_connection{*this};
    Connection<StatusWindowEvents> m_events{*this};
};

/// Only while there is one.
ScriptingFeature& TheScriptingFeature();
