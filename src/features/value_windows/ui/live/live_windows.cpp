#include "engine/project/model/project.h"
#include "features/value_windows/ui/bar/bar_view.h"
#include "features/value_windows/ui/solo/solo_view.h"
#include "features/value_windows/ui/text/text_view.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/style/icons.h"
#include "workbench/windows/base_window.h"

namespace {

template <class View, class Settings>
std::unique_ptr<MDIFrame> MakeFrame(const WindowRequest& request, Icon icon)
{
    const auto* options = std::any_cast<LiveWindowOptions<Settings>>(&request.parameters);
    return std::make_unique<LiveFrame>(std::make_unique<View>(*request.project, options), LoadIcon(icon));
}

std::unique_ptr<MDIFrame> MakeBaseFrame(const WindowRequest& request)
{
    return std::make_unique<BaseFrame>(*request.project);
}

std::unique_ptr<MDIFrame> MakeTextFrame(const WindowRequest& request)
{
    auto frame = MakeFrame<TextView, TextViewSettings>(request, Icon::Table);
    frame->resize(TextWindowDefaultSize(*request.project, TheMDIClient()->viewport()->size() * 3 / 4));
    return frame;
}

std::unique_ptr<MDIFrame> MakeBarFrame(const WindowRequest& request)
{
    return MakeFrame<BarView, BarViewSettings>(request, Icon::Bars);
}

std::unique_ptr<MDIFrame> MakeSoloFrame(const WindowRequest& request)
{
    constexpr QSize DefaultSize{300, 150};
    auto frame = MakeFrame<SoloView, SoloViewSettings>(request, Icon::Channel);
    frame->resize(DefaultSize);
    return frame;
}

void RegisterForProjects(WindowKind kind, WindowFactory factory)
{
    TheWindowRegistry().Register(
        kind, [factory](const WindowRequest& request) { return request.project ? factory(request) : nullptr; });
}

} // namespace

void RegisterLiveWindows()
{
    RegisterForProjects(WindowKind::Base, MakeBaseFrame);
    RegisterForProjects(WindowKind::Text, MakeTextFrame);
    RegisterForProjects(WindowKind::Bar, MakeBarFrame);
    RegisterForProjects(WindowKind::Solo, MakeSoloFrame);
}
