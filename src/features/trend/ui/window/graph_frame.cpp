#include "features/trend/ui/window/graph_frame.h"

#include "common/connector.h"
#include "common/format.h"
#include "engine/project/daf/daf_streaming.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/settings/users/user_access.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/texts.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "features/trend/ui/commands/graph_tool_bar.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/style/icons.h"
#include "workbench/texts.h"

#include <QCloseEvent>
#include <QScopeGuard>

namespace {

FrameTitle OnlineTitle(const GraphState& state)
{
    FrameTitle title{.windowKind = state.IsProfile() ? text::ProfileWindowTitle
                                   : state.longTerm  ? text::LongTermTrendTitle
                                                     : text::TrendWindowTitle};
    if (state.project.settings.autoFile.IsOn())
        title.extra = state.project.autoFiles.onlineName;
    return title;
}

FrameTitle OfflineTitle(const GraphState& state)
{
    FrameTitle title{.windowKind = state.compareMode ? text::ComparisonTitle : text::OfflineDataTitle};
    if (state.project.settings.autoFile.IsOn() && state.timeRangeMode == 0 && !state.compareMode)
        title.extra = GetFileTitleAfterTilde(state.currentFile, true);
    if (const DAFInfo* file = state.dafEditMode ? ShownDAF(state) : nullptr; file && !file->name.isEmpty())
        title.extra += Format(" (%s)", file->name);
    if (state.Has(GraphDisplayFlag::FastDisplay))
        title.bracket = LoadResourceText(text::FastDisplaySuffix);
    return title;
}

bool ShowsOneAutoFile(const GraphState& state)
{
    return !state.online && state.project.settings.autoFile.IsOn() && state.timeRangeMode == 0 && !state.compareMode &&
           !state.dafEditMode && state.windowKind != GraphWindowKind::Print;
}

} // namespace

QIcon TrendWindowIcon(const CProject& project)
{
    if (project.settings.origin == ProjectOrigin::BatchFile)
        return LoadIcon(Icon::Database);
    return LoadIcon(project.IsRemoteView() ? Icon::Server : Icon::Trend);
}

CGraphFrame::CGraphFrame(std::unique_ptr<GraphView> view, GraphWindowOptions options)
    : m_graph(*view), m_options(std::move(options))
{
    const GraphState& state = m_graph.State();
    if (m_options.settings)
        customTitle = m_options.settings->title;
    setWindowIcon(TrendWindowIcon(state.project));
    SetView(std::move(view));
    if (ShowsOneAutoFile(state))
        AddAutoFileBar();
    if (state.dafEditMode)
        state.project.daf.beingEdited = true;
    OnUpdateFrameTitle();
}

CGraphFrame::~CGraphFrame()
{
    const std::shared_ptr<CProject> project = m_graph.Project();
    if (m_graph.State().dafEditMode)
        project->daf.beingEdited = false;
    delete &m_graph; // The project's buffers are only freed once it has no live window.
    DeleteDAFields(*project);
}

void CGraphFrame::AddAutoFileBar()
{
    auto* bar = new GraphToolBar("AutoFileToolbar", {}, &m_graph.Commands());
    bar->AddGroup(
        {GraphCmd::FirstAutoFile, GraphCmd::PreviousAutoFile, GraphCmd::NextAutoFile, GraphCmd::LastAutoFile});
    AddBar(bar);
}

void CGraphFrame::OnUpdateFrameTitle()
{
    const GraphState& state = m_graph.State();
    FrameTitle title = state.online ? OnlineTitle(state) : OfflineTitle(state);
    title.titleTemplate = customTitle;
    setWindowTitle(FormatFrameTitle(&state.project, title));
    Connected<FrameHost>().OnUpdateFrameTitle();
}

Flags<FrameLock> CGraphFrame::Locks() const
{
    return m_graph.IsBlocked() ? Flags{FrameLock::Move, FrameLock::Resize} : Flags<FrameLock>();
}

bool CGraphFrame::CanClose()
{
    const GraphState& state = m_graph.State();
    return m_busy == 0 && (m_graph.HasViewRight() || CheckUserRight(Right::LoadWindowLayout, &state.project) ||
                           state.windowKind == GraphWindowKind::Print);
}

void CGraphFrame::closeEvent(QCloseEvent* event)
{
    MDIFrame::closeEvent(event);
    if (!event->isAccepted())
        return;
    m_graph.OnWindowClosed();
    if (const std::function<void()> finished = std::exchange(m_options.onPrintFinished, {}))
        finished();
}

void CGraphFrame::RunBusy(const std::function<void()>& work)
{
    ++m_busy;
    setAttribute(Qt::WA_DeleteOnClose, false);
    const auto leave = qScopeGuard([this] {
        if (--m_busy > 0)
            return;
        setAttribute(Qt::WA_DeleteOnClose);
        if (IsClosed())
            deleteLater();
    });
    work();
}
