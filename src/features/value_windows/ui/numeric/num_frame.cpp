#include "features/value_windows/ui/numeric/num_frame.h"

#include "common/connector.h"
#include "common/log/step_trace.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/project.h"
#include "engine/settings/users/user_access.h"
#include "features/value_windows/ui/numeric/num_view.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/style/icons.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/window_requests.h"

namespace {

class CNumFrame : public MDIFrame {
public:
    explicit CNumFrame(const NumView& view) : m_numbers(view)
    {
        const ProjectOrigin origin = view.Project()->settings.origin;
        setWindowIcon(LoadIcon(origin == ProjectOrigin::RemoteView  ? Icon::Server
                               : origin == ProjectOrigin::BatchFile ? Icon::Database
                                                                    : Icon::Table));
    }

    Flags<FrameLock> Locks() const override
    {
        return m_numbers.HasViewRight() ? Flags<FrameLock>() : Flags{FrameLock::Move, FrameLock::Resize};
    }

protected:
    bool CanClose() override
    {
        TraceStep("NF1");
        const bool allowed =
            m_numbers.HasViewRight() || CheckUserRight(Right::LoadWindowLayout, m_numbers.Project().get());
        TraceStep("NF2");
        return allowed;
    }

private:
    const NumView& m_numbers;
};

/// Nothing when the user cancels the choice of automatic files.
std::optional<NumViewSettings> SettingsFor(CProject& project, const NumericRequest& request)
{
    if (request.referenceFile)
        return NumViewSettings{.mode = NumViewMode::ReferenceFile};
    if (request.range || request.time)
        return NumViewSettings{.mode = NumViewMode::FromTrend, .range = request.range, .jumpTime = request.time};
    NumViewSettings settings{.look = {.headers = NumTable::DefaultHeaders(project)}};
    const std::optional<AutoFileSelection> files = SelectAutoFilesToScan(project);
    if (!files)
        return std::nullopt;
    if (files->allFiles)
        settings.range = files->range;
    return settings;
}

std::vector<MenuItem> AutoFileButtons()
{
    DefineViewCommand(NumView::FirstFile, "First file", LoadIcon(Icon::First));
    DefineViewCommand(NumView::PreviousFile, "Previous file", LoadIcon(Icon::Left));
    DefineViewCommand(NumView::NextFile, "Next file", LoadIcon(Icon::Right));
    DefineViewCommand(NumView::LastFile, "Last file", LoadIcon(Icon::Last));
    return {{NumView::FirstFile}, {NumView::PreviousFile}, {NumView::NextFile}, {NumView::LastFile}};
}

std::unique_ptr<MDIFrame> OpenNumericWindow(const WindowRequest& request)
{
    if (!request.project)
        return nullptr;
    const auto* given = std::any_cast<NumViewSettings>(&request.parameters);
    const auto* wanted = std::any_cast<NumericRequest>(&request.parameters);
    const auto settings = given ? *given : SettingsFor(*request.project, wanted ? *wanted : NumericRequest());
    if (!settings || request.project->document.closing)
        return nullptr;
    Connected<DockingBars>().HideForView();
    auto view = std::make_unique<NumView>(*request.project, *settings);
    auto frame = std::make_unique<CNumFrame>(*view);
    if (view->BrowsesAutoFiles())
        return FrameWithToolBar(std::move(frame), {}, std::move(view), AutoFileButtons());
    frame->SetView(std::move(view));
    return frame;
}

} // namespace

void RegisterNumericWindow()
{
    TheWindowRegistry().Register(WindowKind::Numeric, OpenNumericWindow);
}
