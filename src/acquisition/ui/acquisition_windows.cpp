#include "acquisition/ui/acquisition_windows.h"

#include "acquisition/manager/start_summary.h"
#include "acquisition/ui/manager_window.h"
#include "acquisition/ui/message_window.h"
#include "acquisition/ui/start_dialogs.h"
#include "project/model/channels/project_channels.h"
#include "project/model/project.h"
#include "ui/toolkit/frames/mdi_client.h"
#include "ui/toolkit/frames/mdi_frame.h"
#include "ui/toolkit/frames/window_registry.h"

namespace {

void Open(CProject& project, WindowKind kind, const std::optional<QRect>& placement = {})
{
    TheWindowRegistry().Open({.kind = kind, .project = project.shared_from_this(), .placement = placement});
}

QSize AreaSize()
{
    return TheMDIClient() ? TheMDIClient()->viewport()->size() : QSize();
}

} // namespace

std::optional<StartWindows> StartWindowOpener::AskStartWindows(CProject& project)
{
    const bool windowsAllowed = !IsStatusBarMode(project);
    const bool layout = project.settings.onlineLayout.enabled;
    const auto canOpen = [&](WindowKind kind) { return windowsAllowed && TheWindowRegistry().IsRegistered(kind); };
    const auto proposed = [&](WindowKind kind) { return canOpen(kind) && !layout && FindViews(&project, kind).empty(); };
    const bool hasThermal = canOpen(WindowKind::Thermal) &&
                            CountCameraDevices(project) > std::ssize(FindViews(&project, WindowKind::Thermal));
    DASetupDialog dialog(project,
                         {layout, proposed(WindowKind::Text), proposed(WindowKind::Trend), hasThermal && proposed(WindowKind::Thermal)},
                         {layout, canOpen(WindowKind::Text), canOpen(WindowKind::Trend), hasThermal});
    return dialog.DoModal() == IdOk ? std::optional(dialog.windows) : std::nullopt;
}

void StartWindowOpener::OpenStartWindows(CProject& project, const StartWindows& windows)
{
    const QSize area = AreaSize();
    const QRect upperHalf(0, 0, area.width(), area.height() / 2);
    const bool both = windows.text && windows.trend;
    if (windows.text)
        Open(project, WindowKind::Text, both ? std::optional(upperHalf) : std::nullopt);
    if (windows.trend)
        Open(project, WindowKind::Trend, both ? std::optional(upperHalf.translated(0, upperHalf.height())) : std::nullopt);
    if (windows.thermal)
        Open(project, WindowKind::Thermal);
}

void StartWindowOpener::ActivateManagerWindow()
{
    if (const DAView* view = FindManagerWindow())
        TheMDIClient()->ActivateFrame(*view->ParentFrame());
}

bool StartWindowOpener::SelectTestActions(CProject& project)
{
    project.run.testActions = Flags<TestAction>();
    const Flags<TestAction> available = AvailableTestActions(project);
    if (available.Raw() == 0)
        return true;
    DialogTestDAQActions dialog(available);
    if (dialog.DoModal() != IdOk)
        return false;
    project.run.testActions = dialog.actions;
    return true;
}

void StartWindowOpener::OpenCentredTextWindow(CProject& project, double share)
{
    QRect placement({}, AreaSize() * share);
    placement.moveCenter(QRect({}, AreaSize()).center());
    Open(project, WindowKind::Text, placement);
}

bool MessageWindowLink::Refresh()
{
    MsgView* view = FindMessageWindow();
    if (view)
        view->Refresh();
    return view != nullptr;
}

bool MessageWindowLink::Show()
{
    MDIFrame* frame = OpenMessageWindow();
    if (frame && frame->window()->isMinimized())
        frame->window()->setWindowState(frame->window()->windowState() & ~Qt::WindowMinimized);
    return frame != nullptr;
}
