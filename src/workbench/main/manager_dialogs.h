#pragma once

#include "engine/acquisition/manager/manager_windows.h"

/// The share of `DAManagerWindows` that the main window passes on to the manager's own window and dialogs:
/// `Connected<ManagerDialogs>()`. Unconnected, a start opens a trend. GUI thread only.
class ManagerDialogs {
public:
    virtual ~ManagerDialogs() = default;

    virtual std::optional<StartWindows> AskStartWindows(CProject&) { return StartWindows{.trend = true}; }
    virtual bool SelectTestActions(CProject&) { return true; }
    virtual void ActivateManagerWindow() {}
};
