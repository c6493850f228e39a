#include "features/value_windows/ui/statistics/statistic_window.h"

#include "common/connector.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/settings/users/user_access.h"
#include "features/analysis/statistics/statistic_run.h"
#include "features/value_windows/ui/statistics/statistic_view.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/style/icons.h"
#include "workbench/main/command_lock.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/window_requests.h"

namespace {

class StatisticFrame : public MDIFrame {
public:
    Flags<FrameLock> Locks() const override
    {
        if (View() && CheckUserRight(Right::Statistic, View()->Project().get()))
            return {};
        return {FrameLock::Move, FrameLock::Resize, FrameLock::Close};
    }
};

QIcon IconOf(const CProject& project)
{
    if (project.IsRemoteView())
        return LoadIcon(Icon::Server);
    return project.settings.origin == ProjectOrigin::BatchFile ? LoadIcon(Icon::Database)
                                                               : NamedIcon("view-statistics");
}

/// Wider than other windows.
QSize DefaultSize()
{
    constexpr int FreeWidth = 80;
    const QSize area = TheMDIClient()->viewport()->size();
    return MDIFrame::SnapNewRect({0, 0, area.width() - FreeWidth, area.height() * 2 / 3}).size();
}

std::optional<MultiFramePrintJob> ComputeForWindow(CProject& project, const StatisticsRequest& request)
{
    MultiFramePrintJob job;
    job.range = request.range.value_or(RecordedRange(project, request.readProjectFiles));
    job.readProjectFiles = request.readProjectFiles;
    job.allStatistics = true;
    job.decimalOption = GetStatisticDefaults().decimals;
    if (!request.range && !SelectStatisticTimeRange(project, job))
        return std::nullopt;
    const CommandLock lock;
    if (ComputeStatistics(project, job, request.dataFile) == StatisticOutcome::NoData || project.document.closing)
        return std::nullopt;
    StoreStatisticResult(project, job);
    return job;
}

std::unique_ptr<MDIFrame> MakeStatisticFrame(const WindowRequest& window)
{
    if (!window.project)
        return nullptr;
    CProject& project = *window.project;
    const ProjectUse use(project);
    const auto* given = std::any_cast<StatisticsRequest>(&window.parameters);
    StatisticsRequest request = given ? *given : StatisticsRequest();
    if (request.dataFile.isEmpty())
        request.dataFile = project.files.dataFile;
    std::optional<MultiFramePrintJob> job = ComputeForWindow(project, request);
    if (!job)
        return nullptr;

    Connected<DockingBars>().HideForView();
    auto view = std::make_unique<StatisticView>(project, std::move(*job), request.dataFile, request.settings);
    const QString title = view->Title();
    auto frame = FrameWithToolBar(std::make_unique<StatisticFrame>(), title, std::move(view),
                                  {{StatisticView::EditOptions},
                                   MenuItem::Separator(),
                                   {StatisticView::Export},
                                   {StatisticView::Print},
                                   MenuItem::Separator(),
                                   {Cmd::Help}});
    frame->setWindowIcon(IconOf(project));
    frame->resize(DefaultSize());
    return frame;
}

} // namespace

void RegisterStatisticWindow()
{
    TheWindowRegistry().Register(WindowKind::Statistics, MakeStatisticFrame);
}
