#include "features/screens/ui/screens_feature.h"

#include "common/connector.h"
#include "common/system/program_state.h"
#include "engine/devices/device_hooks.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/status_window.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/program/settings.h"
#include "features/screens/ui/dialogs/tool_bar_script_dialog.h"
#include "features/screens/ui/editor/screen_editor.h"
#include "features/screens/ui/window/project_pages.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/toolkit_context.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/program_dialogs.h"
#include "workbench/main/window_commands.h"

#include <QMainWindow>

namespace {

class ProcessScreens : public DockingBars,
                       public StatusWindow,
                       public DigitalOutputWatchers,
                       public ToolBarScriptDialog {
public:
    explicit ProcessScreens(QMainWindow& mainFrame) : m_bar(mainFrame), m_editor(mainFrame, m_bar, m_pages)
    {
        CommandSet& commands = TheCommandRegistry().Application();
        commands.Handle(Cmd::ScreenEditor, [this] { m_editor.OpenEditor(GetActiveProject()); });
        commands.Handle(Cmd::PrintProcessWindow, [this] { m_bar.Print(); });
        WindowCommandHandlers()[MF_CMD_UPDATE_STATUS_VIEW] = [this](const auto&) { m_bar.Redraw(); };
        WindowCommandHandlers()[MF_CMD_CLOSE_STATUS_WINDOW] = [this](const auto&) { m_bar.Close(); };
    }

    ~ProcessScreens() override
    {
        WindowCommandHandlers().erase(MF_CMD_UPDATE_STATUS_VIEW);
        WindowCommandHandlers().erase(MF_CMD_CLOSE_STATUS_WINDOW);
    }

    void OnMainTimer() override
    {
        m_editor.CloseIfProjectIsGone();
        for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
            if (project->views.screensChanged.exchange(false))
                m_pages.RefreshStatusBarItems(*project);
        }
        if (m_outputsChanged.exchange(false) && m_bar.RefreshValues())
            m_bar.Repaint();
        m_bar.CheckReshow();
    }

    void OnUserChanged() override { m_bar.EnableOperableItems(); }

    bool IsStatusBarMode(const CProject& project) override
    {
        return Settings()->processMonitor.fullScreen && (!m_bar.isHidden() || !project.settings.screens.items.empty());
    }

    void OpenStatusBarLinks(CProject& project) override
    {
        if (!IsServiceMode())
            m_pages.OpenStatusBarLinks(project);
    }

    void RemoveStatusBarLinks(CProject& project, bool) override { m_pages.RemoveStatusBarLinks(project); }

    void EndStatusBarLinks(CProject& project) override
    {
        if (Settings()->processMonitor.opening == ProcessMonitorOpening::WithMeasurement)
            m_pages.RemoveStatusBarLinks(project);
        else
            ResetStatusWindowItems(project);
    }

    void ResetStatusWindowItems(CProject& project) override { m_pages.RefreshStatusBarItems(project); }

    void UpdateStatusWindowAlarms(CProject& project, bool forced) override
    {
        m_pages.UpdateStatusWindowLinks(project, forced);
    }
    void ShowStatusWindow(bool) override { m_bar.UpdateVisibility(); }

    void OpenStatusWindow() override
    {
        m_bar.Open();
        m_bar.Redraw();
    }

    void CloseStatusWindow() override { m_bar.Close(); }
    void HideForView() override { m_bar.HideForView(); }
    bool CanPrintStatusWindow() override { return !m_bar.isHidden(); }
    bool IsScreenEditorOpen() override { return m_editor.IsOpen(); }
    void FollowProcessMonitorSettings() override { m_bar.FollowSettings(); }

    void DigitalOutputsUpdated() override { m_outputsChanged = true; }

    bool Edit(UserToolbarSettings& settings) override { return DialogCTScript(settings).DoModal() == IdOk; }

private:
    StatusWindowBar m_bar;
    ProjectPages m_pages{m_bar};
    ScreenEditor m_editor;
    std::atomic<bool> m_outputsChanged = false;
    Connection<DockingBars> m_bars{*this};
    Connection<StatusWindow> m_statusWindow{*this};
    Connection<DigitalOutputWatchers> m_watchers{*this};
    Connection<ToolBarScriptDialog> m_scriptDialog{*this};
};

} // namespace

std::shared_ptr<void> RegisterProcessScreens()
{
    return std::make_shared<ProcessScreens>(*qobject_cast<QMainWindow*>(TheToolkitContext().mainFrame));
}
