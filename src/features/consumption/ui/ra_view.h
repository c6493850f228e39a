#pragma once

#include "features/consumption/analysis_timer.h"
#include "features/consumption/paint/ra_chart.h"
#include "features/consumption/ra_view_settings.h"
#include "features/value_windows/ui/live/live_view.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/printing/print_document.h"

/// The "Resource monitor": one period of an analysis as a bar chart. GUI thread only.
class RAView : public LiveView, private AnalysisDisplay {
public:
    enum Command : CommandId {
        SetStartTime = 33521,
        Earlier = 33522,
        Later = 33523,
        Print = 33524,
        Configure = 33525,
        Now = 33526,
        AutomaticUpdate = 33527,
        LockWindow = 33528,
        EditHeadlines = 33590,
    };

    RAView(CProject& project, const ResourceAnalysisInfo& analysis, const LiveWindowOptions<RAViewSettings>& options);

    RAViewSettings CurrentSettings() const;
    std::optional<ViewSettings> LayoutSettings() const override { return ViewSettings{CurrentSettings(), Headlines()}; }
    const RAChart& Chart() const { return m_chart; }

    /// Computes the period that is shown again.
    void Reload();

    void OnInitialUpdate() override;
    bool HasViewRight() const override;
    bool MayClose() override { return !m_computing; }

protected:
    bool IsLocked() const override { return m_settings.locked; }
    FrameTitle StandardTitle() const override;
    void OnUpdate(Flags<ProjectViewHint> hints) override;
    void OnDraw(QPainter& painter) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    bool Shows(const ResourceAnalysisInfo& analysis) override;
    bool UpdatesAutomatically() const override { return m_settings.automaticUpdate; }
    void ShowComputed(const RAPeriod& period, const QStringList& keys) override;

    void AddCommands();
    /// Takes over what was changed in the project's record.
    void FollowAnalysis();
    void SetPeriod(TimeValue time);
    void OnConfigure();
    void OnSetStartTime();
    void OnPrint();

    RAChart m_chart;
    RAViewSettings m_settings;
    PageLayoutPtr m_layout;
    bool m_computing = false;
};

/// With a project, and `LiveWindowOptions<RAViewSettings>` as its parameters. Null when there is no such analysis.
std::unique_ptr<MDIFrame> MakeRAFrame(const WindowRequest& request);

MDIFrame* OpenRAWindow(CProject& project, const RAViewSettings& settings);

/// Without a printer the user is asked for one. False when nothing was printed.
bool PrintRAChart(CProject& project, const RAChart& chart, const PageLayout* layout,
                  std::optional<QString> printer = {}, std::optional<QString> printId = {});
