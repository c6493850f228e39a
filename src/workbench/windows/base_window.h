#pragma once

#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"

/// Shows who and what a project is. GUI thread only.
class BaseView : public XView {
public:
    static constexpr int IdFolder = 100;

    explicit BaseView(CProject& project);

    void OnInitialUpdate() override;

protected:
    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;

private:
    void UpdateTitle();
};

/// Stands for its project in the MDI area, minimised most of the time. Closing it minimises it; closing it then closes
/// the project. GUI thread only.
class BaseFrame : public MDIFrame {
public:
    explicit BaseFrame(CProject& project);

    Flags<FrameLock> Locks() const override;
    /// Beside the project explorer the minimised frame is out of sight, but can still be the active one.
    void FitToExplorer();

protected:
    bool CanClose() override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
};

/// The project explorer was shown or hidden.
void FitBaseWindowsToExplorer();
