#include "app/commands/commands.h"
#include "app/core/application.h"
#include "app/core/documents.h"
#include "app/service/service_dialog.h"
#include "app/support/support_commands.h"
#include "common/system/program_state.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/acquisition_manager/ui/manager_window.h"
#include "features/acquisition_manager/ui/message_window.h"
#include "features/audit_window/ui/audit_trail_window.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/dialogs/devices/com_dialog.h"
#include "workbench/dialogs/devices/download_list_dialog.h"
#include "workbench/dialogs/project_list_dialog.h"
#include "workbench/project/project_data_dialog.h"

namespace {

void OnProjectData()
{
    const std::shared_ptr<CProject> project = GetActiveProject();
    QString combined;
    {
        PDDialog dialog(project);
        dialog.DoModal();
        combined = dialog.combinedProject;
    }
    if (project)
        UpdateDataFileInfo(*project);
    // Opening may close the active project, which the dialog kept open.
    if (!combined.isEmpty())
        OpenDocumentFile(combined);
}

void OnDAManager()
{
    std::optional<int> server = NoConnection;
    if (IsServiceClient())
        server = LocalServiceConnection;
    else if (!FindManagerWindow() && CheckUserRight(Right::RemoteStartStop))
        server = SelectProjectServer();
    if (server)
        OpenManagerWindow(*server, [] { return ReadServiceStatus().state >= ServiceState::Running; });
}

void OnServiceOperations()
{
    const auto setFolderOwner = [](bool owner) { return TheApp().SetWorkFolderOwner(owner); };
    DialogZELKService({ServiceUnit::ForThisUser(), setFolderOwner}).DoModal();
}

} // namespace

void HandleDialogCommands()
{
    HandleCommand(Cmd::ProjectData, OnProjectData);
    HandleCommand(Cmd::ManageProjectLists, ManageProjectLists);
    HandleCommand(Cmd::DAManager, OnDAManager);
    HandleCommand(Cmd::MessageWindow, [] { OpenMessageWindow(); });
    HandleCommand(Cmd::AuditTrail, OpenAuditTrailWindow);
    HandleCommand(Cmd::InterfaceConfiguration, [] { ConfigureComPort(); });
    HandleCommand(Cmd::DownloadList, ShowDownloadList);
    HandleCommand(Cmd::ServiceOperations, OnServiceOperations);
    // The archive holds the settings file, and with it the maintenance login.
    CommandSet& commands = TheCommandRegistry().Application();
    commands.Handle(Cmd::SupportArchive, CreateSupportArchive, HasFullAccess);
    commands.Handle(Cmd::SystemReport, WriteSystemReport, HasFullAccess);
    commands.Handle(Cmd::SystemInformation, ShowSystemInformation, HasFullAccess);
}
