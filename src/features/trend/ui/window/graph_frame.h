#pragma once

#include "features/trend/ui/graph_windows.h"
#include "toolkit/frames/mdi_frame.h"

class GraphView;

/// The frame of a trend window: its title, its locks and, for a single automatic file, the buttons that lead to the
/// others. GUI thread only.
class CGraphFrame : public MDIFrame {
public:
    /// The view's state says how the window was opened.
    CGraphFrame(std::unique_ptr<GraphView> view, GraphWindowOptions options);
    ~CGraphFrame() override;

    GraphView& Graph() const { return m_graph; }
    const GraphWindowOptions& Options() const { return m_options; }
    void OnUpdateFrameTitle();
    Flags<FrameLock> Locks() const override;

    /// Meanwhile the user cannot close the window, and a forced close does not destroy it. Calls nest.
    void RunBusy(const std::function<void()>& work);

    /// Replaces the generated title.
    QString customTitle;

protected:
    bool CanClose() override;
    void closeEvent(QCloseEvent* event) override;

private:
    void AddAutoFileBar();

    GraphView& m_graph;
    GraphWindowOptions m_options;
    int m_busy = 0;
};

/// The icon of a project's trend and cursor windows.
QIcon TrendWindowIcon(const CProject& project);
