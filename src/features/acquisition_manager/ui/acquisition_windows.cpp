#include "features/acquisition_manager/ui/acquisition_windows.h"

#include "common/connector.h"
#include "common/system/program_state.h"
#include "engine/acquisition/engine/engine_views.h"
#include "engine/acquisition/manager/manager_dialogs.h"
#include "engine/acquisition/manager/manager_windows.h"
#include "engine/acquisition/manager/start_summary.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/interfaces/status_window.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/start_checks.h"
#include "features/acquisition_manager/ui/manager_window.h"
#include "features/acquisition_manager/ui/message_window.h"
#include "features/acquisition_manager/ui/start_dialogs.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/window_registry.h"

namespace {

class AcquisitionWindows : public ManagerDialogs, public EngineViews, public StartDialogs, public MessageLogWindow {
public:
    std::optional<StartWindows> AskStartWindows(CProject& project) override
    {
        if (IsServiceMode())
            return StartWindows{};
        const bool windowsAllowed = !Connected<StatusWindow>().IsStatusBarMode(project);
        const bool layout = project.settings.onlineLayout.enabled;
        const auto canOpen = [&](WindowKind kind) { return windowsAllowed && TheWindowRegistry().IsRegistered(kind); };
        const auto proposed = [&](WindowKind kind) {
            return canOpen(kind) && !layout && FindViews(&project, kind).empty();
        };
        const bool hasThermal = canOpen(WindowKind::Thermal) &&
                                CountCameraDevices(project) > std::ssize(FindViews(&project, WindowKind::Thermal));
        DASetupDialog dialog(project,
                             {layout, proposed(WindowKind::Text), proposed(WindowKind::Trend),
                              hasThermal && proposed(WindowKind::Thermal)},
                             {layout, canOpen(WindowKind::Text), canOpen(WindowKind::Trend), hasThermal});
        return dialog.DoModal() == IdOk ? std::optional(dialog.windows) : std::nullopt;
    }

    bool SelectTestActions(CProject& project) override
    {
        project.run.testActions = Flags<TestAction>();
        const Flags<TestAction> available = AvailableTestActions(project);
        if (available.Raw() == 0 || IsServiceMode())
            return true;
        DialogTestDAQActions dialog(available);
        if (dialog.DoModal() != IdOk)
            return false;
        project.run.testActions = dialog.actions;
        return true;
    }

    void ActivateManagerWindow() override
    {
        if (const DAView* view = FindManagerWindow())
            TheMDIClient()->ActivateFrame(*view->ParentFrame());
    }

    bool AskToSuspendDevices(const QStringList& devices, bool suspensionAllowed) override
    {
        return !IsServiceMode() && DialogDNRList(devices, suspensionAllowed).DoModal() == IdOk;
    }

    bool ConfirmSuspendedDevices(const QStringList& devices) override
    {
        return !IsServiceMode() && DialogSuspendedList(devices).DoModal() == IdOk;
    }

    void RefreshRunningProjects() override
    {
        if (DAView* view = IsUserInterfaceThread() ? FindManagerWindow() : nullptr)
            view->Refresh();
    }

    void RefreshStatusBar() override { Connected<ProjectViews>().ScheduleControlBarUpdate(0); }

    bool Refresh() override
    {
        MsgView* view = FindMessageWindow();
        if (view)
            view->Refresh();
        return view != nullptr;
    }

    bool Show() override
    {
        MDIFrame* frame = OpenMessageWindow();
        if (frame && frame->window()->isMinimized())
            frame->window()->setWindowState(frame->window()->windowState() & ~Qt::WindowMinimized);
        return frame != nullptr;
    }

private:
    Connection<ManagerDialogs> m_managerDialogs{*this};
    Connection<EngineViews> m_engineViews{*this};
    Connection<StartDialogs> m_startDialogs{*this};
    Connection<MessageLogWindow> m_messageWindow{*this};
};

} // namespace

std::shared_ptr<void> RegisterAcquisitionWindows()
{
    TheWindowRegistry().Register(WindowKind::Messages, [](const WindowRequest&) { return MakeMessageWindow(); });
    return std::make_shared<AcquisitionWindows>();
}
