#pragma once

#include "engine/project/model/project_kinds.h"

#include <QList>
#include <QString>

class MDIFrame;
class QToolBar;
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
    /// A frame has closed; its view still exists.
    virtual void OnFrameClosed(MDIFrame& /*frame*/) {}
    /// Adds a window to those that the automatic logout closes. Keep it in a QPointer: nobody unregisters it.
    virtual void RegisterWindow(QWidget& /*window*/) {}
    /// Those that still exist, oldest first.
    virtual QList<QWidget*> RegisteredWindows() { return {}; }
    /// Half a second from now, if it is still open then.
    virtual void ActivateFrameDeferred(MDIFrame& /*frame*/) {}
    /// A window that is shown is brought to the top again shortly afterwards.
    virtual void ShowInfoWindow(QWidget& /*window*/, bool /*show*/) {}
    /// Docks the bar beside the main toolbar, takes it over, and shows it while a view of these kinds is active.
    virtual void AddViewToolBar(QToolBar* /*bar*/, const QList<WindowKind>& /*kinds*/) {}

    // The progress bar in the status bar. Calls from other threads are ignored.
    virtual void ShowStatusProgress(int /*range*/) {}
    virtual void SetStatusProgress(int /*position*/) {}
    virtual void HideStatusProgress() {}

    /// The text that scripts set for print layouts.
    virtual QString PrintIdText() const { return {}; }
    /// A print run has ended: the configured default printer is to be the application printer again.
    virtual void SelectDefaultPrinter() {}
};
