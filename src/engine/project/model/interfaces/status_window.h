#pragma once

class CProject;

/// The bar with the process screens of the projects: `Connected<StatusWindow>()`. Unconnected, there is none. GUI
/// thread only.
class StatusWindow {
public:
    virtual ~StatusWindow() = default;

    /// It may hide the other windows, and is visible or will show this project.
    virtual bool IsStatusBarMode(const CProject&) { return false; }
    virtual void OpenStatusBarLinks(CProject&) {}
    virtual void RemoveStatusBarLinks(CProject&, bool /*closeBar*/) {}
    /// The measurement has ended: its screens go, or stay without values if they are shown for open projects.
    virtual void EndStatusBarLinks(CProject&) {}
    /// Unless forced, only while the project's own page is shown.
    virtual void UpdateStatusWindowAlarms(CProject&, bool /*forced*/) {}
    /// The measurement has ended: the page loses its values, and its videos stop.
    virtual void ResetStatusWindowItems(CProject&) {}
};
