#pragma once

#include <QString>

#include <optional>

class CProject;

/// The windows that open when a measurement has started.
struct StartWindows {
    bool layout = false; ///< the project's default window layout, in place of the other three
    bool text = false;
    bool trend = false;
    bool thermal = false;
};

/// The window side of `DAManager`: `Connected<DAManagerWindows>()`. Unconnected, nothing opens and no dialog stands in
/// the way of a start. GUI thread; the service calls only `SetServiceStatusText`.
class DAManagerWindows {
public:
    virtual ~DAManagerWindows() = default;

    // One start.
    /// The status window bar is in use, may hide the other windows, and is visible or will show this project.
    virtual bool IsStatusBarMode(const CProject&) { return false; }
    /// Fills and runs the start dialog; nothing when it is cancelled.
    virtual std::optional<StartWindows> AskStartWindows(CProject&) { return StartWindows{}; }
    /// Never called for a layout. The text and the trend window share the height when both are chosen.
    virtual void OpenStartWindows(CProject&, const StartWindows&) {}
    /// Does nothing unless the manager's window is open.
    virtual void ActivateManagerWindow() {}

    // Test and reference runs.
    /// Sets `run.testActions` by the test-actions dialog. False when it is cancelled.
    virtual bool SelectTestActions(CProject&) { return true; }
    /// A text window in the middle of the main window, with this share of its width and height.
    virtual void OpenCentredTextWindow(CProject&, double /*share*/) {}
    /// Files the values of a reference run that has taken its last scan and was removed.
    virtual void EvaluateReferenceMeasurement(CProject&) {}

    // Several starts.
    /// The progress of a list or of a restart in the status bar; empty clears it.
    virtual void SetStatusText(const QString& /*text*/, unsigned /*colour*/) {}
    virtual void SetServiceStatusText(const QString& /*text*/) {}
    /// In the service's companion: brings the states of the devices up to date.
    virtual void SyncDeviceStatusFromService() {}
};
