#pragma once

/// The bars that dock at the main window beside the project explorer: the navigator and the status window with its
/// process screens. `Connected<DockingBars>()`; unconnected, there are none. They dock themselves at the QMainWindow
/// that is `TheToolkitContext().mainFrame`. GUI thread only.
class DockingBars {
public:
    virtual ~DockingBars() = default;

    virtual void OnMainTimer() {}
    /// After a login: lists and buttons follow the new rights.
    virtual void OnUserChanged() {}
    /// Puts the sizes of the bars into the last settings.
    virtual void StoreLastSettings() {}

    /// Projects or their windows have changed.
    virtual void UpdateControlBar() {}

    // The status window; `StatusWindow` is what the engine asks of it.
    virtual void ShowStatusWindow(bool /*show*/) {}
    /// For scripts: opening also redraws it, and it hides when it has been closed as often as opened.
    virtual void OpenStatusWindow() {}
    virtual void CloseStatusWindow() {}
    /// Makes way for a configuration window.
    virtual void HideForView() {}
    virtual bool CanPrintStatusWindow() { return false; }
    virtual bool IsScreenEditorOpen() { return false; }
    /// Takes its size, side, tabs and background from the settings. In full-screen mode it docks at the left.
    virtual void FollowProcessMonitorSettings() {}
};
