#pragma once

#include <QString>

class MDIFrame;
class QWidget;

/// What views and their frames need of the main window. GUI thread only.
class FrameHost {
public:
    virtual ~FrameHost() = default;

    /// A view was activated: the title bar is to name it.
    virtual void OnUpdateFrameTitle() {}
    /// A frame was activated: re-check which base window is visible and schedule the control bar update. Keep the
    /// frame only in a QPointer.
    virtual void OnFrameActivated(MDIFrame& /*frame*/) {}
    /// Adds a window to those that the automatic logout closes. Keep it in a QPointer: nobody unregisters it.
    virtual void RegisterWindow(QWidget& /*window*/) {}

    /// The text that scripts set for print layouts.
    virtual QString PrintIdText() const { return {}; }
    /// A print run has ended: the configured default printer is to be the application printer again.
    virtual void SelectDefaultPrinter() {}
};
