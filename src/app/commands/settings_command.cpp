#include "app/commands/commands.h"

#include "app/core/main_window.h"
#include "app/core/preparation.h"
#include "common/connector.h"
#include "common/system/program_folders.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/ports/port.h"
#include "engine/hooks/file_import.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/extras_menu.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/project_jobs.h"
#include "engine/project/runtime/scheduled_jobs.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/log_folders.h"
#include "engine/settings/users/users.h"
#include "workbench/main/program_dialogs.h"

#include <QScopeGuard>

namespace {

auto LookOf(const DisplaySettings& display)
{
    return std::tie(display.backgroundPercent, display.axisPercent, display.gridPercent, display.lineWidth,
                    display.valueFontSize, display.axisFontSize, display.channelSortMode);
}

/// A change of the settings never ends a measurement, nor drops what somebody has entered.
void CloseProjectsForNewWorkspace()
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (!project->IsMeasuring() && !HasUnsavedEdits(*project))
            CloseProject(*project);
    }
}

void FollowSwitches(const BaseConfigInfo& before, const BaseConfigInfo& now)
{
    if (now.alarms.openWindow && !before.alarms.openWindow)
        Connected<RemoteClient>().ZClientReconnectServers();
    if (now.remote.updateSeconds != before.remote.updateSeconds)
        Connected<RemoteCommands>().ZClientSendUpdateTime(now.remote.updateSeconds);
    if (now.messages.openWindow && !before.messages.openWindow && !TheMessageLog().Messages().empty())
        Connected<MainWindow>().TriggerCommand(Cmd::MessageWindow);
    if (now.gapFilling.fromFiles && !before.gapFilling.fromFiles)
        Connected<FileImport>().StartImportManager();
    else if (!now.gapFilling.fromFiles && before.gapFilling.fromFiles)
        Connected<FileImport>().StopImportManager();
    if (now.devices.noPing != before.devices.noPing)
        ThePortSwitches().noPing = now.devices.noPing;
    if (LookOf(now.display) != LookOf(before.display))
        RunJobOnAllProjects(ProjectJob::SettingsChanged);
}

void SaveAndReload()
{
    SaveCfgFile();
    if (SaveBaseConfig())
        ChangeSettings([](BaseConfigInfo& settings) { settings.changedMark = false; });
    InitDeviceIoLists();
    Connected<WindowLayouts>().LoadMachineWindowLayouts(false);
    Connected<PluginHooks>().ReloadFunctionLibraries();
    EnsureLocalConfigFolder();
    TestAlternativeSaveFolder();
    SetupSystemLogFolder();
}

void EditProgramSettings()
{
    const auto before = Settings();
    const bool multiProject = TheDeviceManagerSettings().projectMultiMode;
    const auto endPending = qScopeGuard([] { Connected<LoginControl>().SetLoginSettingsPending(false); });
    const SettingsSheetResult result = Connected<ProgramSettingsSheet>().Run();
    FollowChangedConnections(*before);
    if (result == SettingsSheetResult::Cancelled)
        return;
    if (TheDeviceManagerSettings().projectMultiMode != multiProject)
        CloseProjectsForNewWorkspace();
    SaveAndReload();
    FollowSwitches(*before, *Settings());
    Connected<ExtrasMenu>().UpdateExtrasMenu();
    if (!IsUserAdministrationActive())
        return;
    TheAuditTrail().SetActive(true);
    if (result == SettingsSheetResult::AdministrationChanged) {
        InitLogFolders();
        Connected<LoginControl>().LoginAtStart(false);
    }
}

} // namespace

void HandleSettingsCommand()
{
    if (IsConnected<ProgramSettingsSheet>())
        HandleCommand(Cmd::ProgramSettings, EditProgramSettings);
}
