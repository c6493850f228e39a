#pragma once

#include "engine/acquisition/manager/manager_windows.h"

/// The window and the dialogs of the acquisition manager: `Connected<ManagerDialogs>()`. Unconnected, none stands in
/// the way of a start, which opens a trend. GUI thread only.
class ManagerDialogs {
public:
    virtual ~ManagerDialogs() = default;

    /// Fills and runs the start dialog; nothing when it is cancelled.
    virtual std::optional<StartWindows> AskStartWindows(CProject&) { return StartWindows{.trend = true}; }
    /// Sets `run.testActions` by the test-actions dialog. False when it is cancelled.
    virtual bool SelectTestActions(CProject&) { return true; }
    /// Does nothing unless the manager's window is open.
    virtual void ActivateManagerWindow() {}
};
