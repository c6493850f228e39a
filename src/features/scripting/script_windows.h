#pragma once

#include <QString>

#include <functional>
#include <optional>

class QWidget;
class CProject;
struct ConfigSession;

/// The windows that the host and the methods without widgets reach: `Connected<ScriptWindows>()`. GUI thread.
class ScriptWindows {
public:
    virtual ~ScriptWindows() = default;

    /// Runs the change in the window that edits this project or this working copy, and shows the result. False, with
    /// nothing run, when none is open.
    virtual bool EditConfiguration(const CProject&, const std::function<void(ConfigSession&)>& /*change*/)
    {
        return false;
    }
    virtual void CloseRequestWindow() {}
    /// The innermost one that is open.
    virtual const QWidget* ModalBox() { return nullptr; }
    /// Whether a window is open that waits for an answer.
    virtual bool AwaitUser() { return false; }
    /// Greys out the commands, or ends that.
    virtual void LockCommands(bool /*locked*/) {}
    /// Runs the print dialog, beginning with the default printer. Nothing when it is cancelled.
    virtual std::optional<QString> ChoosePrinter() { return std::nullopt; }
};

/// The input dialogs that scripts build: `Connected<ScriptDialogs>()`. GUI thread.
class ScriptDialogs {
public:
    virtual ~ScriptDialogs() = default;

    /// Ends it; after the last one the main window is enabled again.
    virtual void DialogRemove(int /*number*/) {}
    /// A script has ended. It may have forgotten its dialogs, and nobody could use the main window any more.
    virtual void ReleaseMainWindow() {}
};
