#include "app/core/queued_commands.h"

#include "app/core/device_download.h"
#include "app/core/documents.h"
#include "app/core/main_window.h"
#include "common/brief_notes.h"
#include "common/connector.h"
#include "common/files/lost_drives.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/strings/stored_text.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/scan_rules.h"
#include "engine/acquisition/engine/start_request.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/hooks/file_import.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/script_host.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/import/data_import.h"
#include "engine/project/lifecycle/opening_mark.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "features/alarms/history/history_changes.h"
#include "platform/code_page.h"

#include <QCoreApplication>

#include <algorithm>
#include <array>

namespace {

constexpr double DeviceReloadRetrySeconds = 5;
constexpr double OpeningRetrySeconds = 0.2;

void OpenProjectFile(const MainFrameCommandInfo& command)
{
    const BriefNotes notes; // a start opens the last project, and nobody may be there
    const ProjectOpenInfo request{.path = command.text1,
                                  .displayPath = command.text1,
                                  .audit = Flags<OpenAudit>::FromRaw(command.param3),
                                  .auditUser = command.text2,
                                  .auditUserId = command.text3,
                                  .batchUnit = command.param2 - 1,
                                  .remoteClient = command.client,
                                  .clientValue = command.value};
    const bool isForClient = command.client != RemoteRequester::None;
    const std::shared_ptr<CProject> loaded = FindLoadedProject(command.text1);
    if (loaded && !(isForClient && OpeningMark::IsOn(*loaded))) {
        if (isForClient)
            AssignBatchUnit(*loaded, request);
    } else {
        CollectedMessages().clear();
        AddPendingOpen(request);
        const bool opened = OpenDocumentFile(command.text1) != nullptr;
        TakePendingOpen(command.text1); // still there when the file was never read
        if (!opened)
            ReplyToClient(command, ZCLIENT_MSG_LOAD_RESULT, 0, CollectedMessages());
    }
    Connected<MainWindow>().ShowActiveProjectWindows(true);
}

void OpenReceivedProject(const QString& path)
{
    if (const std::shared_ptr<CProject> project = OpenDocumentFile(path)) {
        project->settings.origin = ProjectOrigin::ReceivedFile;
        Connected<MainWindow>().OnUpdateFrameTitle();
        RemoveRecentFile(path);
    }
}

void CloseDocument(const MainFrameCommandInfo& command)
{
    const std::shared_ptr<CProject> project = command.document.lock();
    if (!project || project->IsMeasuring())
        return;
    if (HasUnsavedEdits(*project))
        return WriteLogLine(Format("Not closed while it is being edited: %s", project->files.path.Get()));
    const bool audited = command.value != 0;
    if (!audited)
        TheAuditTrail().DisableFileLogging();
    else if (const QStringList user = command.text1.split(u'\n'); user.size() > 1)
        TheAuditTrail().LogProjectAction(AuditAction::ProjectClosed, project.get(),
                                         {.text = command.param2 ? "Server" : "", .user = user[0], .userId = user[1]});
    Guarded("CProject::CloseProject", [&] { CloseProject(*project); });
    if (!audited)
        TheAuditTrail().EnableFileLogging();
}

void StartScript(const MainFrameCommandInfo& command)
{
    const ScriptContext context{.kind = static_cast<ScriptKind>(command.value),
                                .projectGuid = command.projectGuid,
                                .argument = command.text2,
                                .text3 = command.text3,
                                .text4 = command.text4,
                                .restartsReplyWait = (command.param2 & 1) != 0,
                                .batchRecord = command.batchRecord};
    Connected<ScriptHost>().StartScript({.file = command.text1, .context = context, .quiet = true});
}

void ImportFile(const QString& file, int device)
{
    FileImport& import = Connected<FileImport>();
    const QString path = MakeUniqueProjectFileName(device);
    std::shared_ptr<CProject> project =
        ImportDataFile(file, path, {IMPORT_NO_PROGRESS, IMPORT_HIDDEN_PROJECT, IMPORT_QUIET, IMPORT_FOR_GAPS});
    bool wasImported = false;
    if (project) {
        wasImported = import.RegisterImportedFile(*project, device, GetLocalTimeSeconds());
        RemoveProjectDocument(project);
    }
    import.FileDone(file, wasImported);
}

/// Begins once this command has ended, so that the commands of others have their turn while devices are silent.
void StartProjectList(const MainFrameCommandInfo& command)
{
    PostToGuiThread(*QCoreApplication::instance(), [command] {
        const QStringList lines = command.text1.split(u'\n');
        TheDAManager().StartProjectList({.path = lines.first(),
                                         .mode = static_cast<ProjectListMode>(command.value),
                                         .remoteClient = Connected<RemoteServer>().ZServFindClient(command.client),
                                         .user = lines.size() > 2 ? ActingUser{lines[1], lines[2]} : ActingUser{}});
    });
}

void CloseIdleProjects(const MainFrameCommandInfo& command)
{
    const QStringList user = command.text1.contains(u'\n') ? command.text1.split(u'\n') : QStringList();
    Connected<MainWindow>().CloseIdleProjects(user.value(0), user.value(1), command.value);
}

void DownloadDevice(MainFrameCommandInfo& command)
{
    CollectedMessages().clear();
    DeviceCommandBlock block(DEV_CMD_DOWNLOAD, command.value);
    block.text = command.text1;
    const std::shared_ptr<CProject> project = RunDeviceDownload(block);
    command.projectGuid = project ? project->settings.guid : QUuid();
    ReplyToClient(command, ZCLIENT_MSG_DOWNLOAD_RESULT, 0, CollectedMessages());
}

CommandOutcome ReloadDeviceConfiguration(MainFrameCommandInfo& command)
{
    // A start that is under way knows its devices by their places in the table.
    if (ReadServiceStatus().state == ServiceState::Running && TheEngine().addingCount == 0 && LoadDeviceConfiguration())
        return CommandOutcome::Done;
    if (std::ranges::count(TheCommandQueue().Commands(), command.code, &MainFrameCommandInfo::code) > 1)
        return CommandOutcome::Done;
    command.dueTime = GetLocalTimeSeconds() + DeviceReloadRetrySeconds;
    return CommandOutcome::Retry;
}

/// Whether the project is loaded and on its way out: its last script or printout still needs it.
bool IsStillClosing(const QString& path)
{
    const std::shared_ptr<CProject> loaded = FindLoadedProject(path);
    return loaded && (loaded->document.closing || loaded->document.closePending);
}

bool IsStop(const MainFrameCommandInfo& command)
{
    return command.code == MF_CMD_REMOTE_STOP || command.code == MF_CMD_STOP_PROJECT;
}

/// Who stops a project and then starts or closes it means that order, also while the stop waits for a silent drive.
bool AwaitsStop(const CProject& project, const MainFrameCommandInfo& command)
{
    constexpr std::array Followers = {MF_CMD_START_PROJECT, MF_CMD_REMOTE_TEST, MF_CMD_CLOSE_PROJECT};
    if (std::ranges::find(Followers, command.code) == Followers.end() || !project.IsMeasuring())
        return false;
    // A script's is no command. Without polls, and in a test, nothing takes the request.
    const ProjectRunState& run = project.run;
    const bool isRequested = run.state.Has(RunState::Polling) && run.requests.Has(ScanRequest::Stop);
    if (!IsTestOrReferenceRun(project) && (isRequested || run.state.Has(RunState::StopRequested)))
        return true;
    return TheCommandQueue().HasEarlier([&](const MainFrameCommandInfo& queued) {
        return IsStop(queued) && queued.projectGuid == project.settings.guid;
    });
}

bool AwaitsDevices(CProject& project, MainFrameCommandInfo& command)
{
    if (command.code != MF_CMD_START_PROJECT || project.IsMeasuring() || project.IsRemoteView())
        return false;
    if (!command.start)
        command.start = std::make_shared<AwaitedStart>(project);
    return !command.start->IsReady();
}

/// The end of a measurement writes to the project's drive, which may be silent. It is given up after a while.
bool AwaitsDrive(const CProject& project, const MainFrameCommandInfo& command)
{
    return IsStop(command) && project.IsMeasuring() && IsDriveLate(project.files.path);
}

/// Whether the command waits for an earlier one, a silent device or a silent drive. Others have their turn meanwhile.
bool MustWait(MainFrameCommandInfo& command)
{
    constexpr double LookSeconds = 0.1;
    const std::shared_ptr<CProject> project =
        command.code == MF_CMD_CLOSE_PROJECT ? command.document.lock() : FindProjectDocument(command.projectGuid);
    const bool waits = project && (AwaitsStop(*project, command) || AwaitsDevices(*project, command) ||
                                   AwaitsDrive(*project, command));
    if (waits)
        command.dueTime = GetLocalTimeSeconds() + LookSeconds;
    return waits;
}

CommandOutcome RunProgramCommand(MainFrameCommandInfo& command)
{
    switch (command.code) {
    case MF_CMD_OPEN_PROJECT:
        // In a service, nobody else waits until a silent drive is given up.
        if ((IsServiceMode() && IsDriveLate(command.text1)) || IsStillClosing(command.text1)) {
            command.dueTime = GetLocalTimeSeconds() + OpeningRetrySeconds;
            return CommandOutcome::Retry;
        }
        OpenProjectFile(command);
        break;
    case MF_CMD_OPEN_RECEIVED_PROJECT:
        OpenReceivedProject(command.text1);
        break;
    case MF_CMD_OPEN_ZSERV_PROJECT:
        Connected<RemoteClient>().OpenServerProject(command.value, command.projectGuid, command.param2);
        break;
    case MF_CMD_ZSERV_PROJECT_LOST:
        Connected<RemoteClient>().OnServerProjectLost(command.value - 1, command.projectGuid);
        break;
    case MF_CMD_SAVE_LAST_LAYOUT:
        if (const auto project = FindProjectDocument(command.projectGuid))
            Connected<WindowLayouts>().AddLayout(project.get(), LastSettingsLayout);
        break;
    case MF_CMD_PLUGIN_TEMPLATE:
        Connected<PluginHooks>().Template(command.value);
        break;
    case MF_CMD_CLOSE_PROJECT:
        CloseDocument(command);
        break;
    case MF_CMD_DEVICE_COMMAND:
        SendDeviceCommand(DEV_CMD_IR_RECONNECT, command.value);
        break;
    case MF_CMD_START_SCRIPT:
        StartScript(command);
        break;
    case MF_CMD_IMPORT_FILE:
        ImportFile(command.text1, command.value);
        break;
    case MF_CMD_START_PROJECT_LIST:
        StartProjectList(command);
        break;
    case MF_CMD_CLOSE_ALL_PROJECTS:
        CloseIdleProjects(command);
        break;
    case MF_CMD_RELOAD_DEVICE_CONFIG:
        return ReloadDeviceConfiguration(command);
    case MF_CMD_DOWNLOAD_DEVICE:
        DownloadDevice(command);
        break;
    case MF_CMD_SERVICE_REFRESH:
        RequestCompanionRefresh();
        break;
    case MF_CMD_UPDATE_DEVICE_VIEW:
    case MF_CMD_UPDATE_STATUS_VIEW:
    case MF_CMD_UPDATE_BATCH_DATABASE_VIEW:
    case MF_CMD_CLOSE_STATUS_WINDOW:
    case MF_CMD_CLOSE_BATCH_CONTROL:
    case MF_CMD_UPDATE_BCV:
        Connected<MainWindow>().RunWindowCommand(command);
        break;
    case MF_CMD_ALARM_HISTORY_ENTRY:
        if (const std::shared_ptr<CProject> project = command.document.lock(); project && !project->document.closing)
            ChangeAlarmComment(*project, command.text1);
        break;
    default:
        break;
    }
    return CommandOutcome::Done;
}

} // namespace

void ReplyToClient(const MainFrameCommandInfo& command, ZClientMessage reply, int result, const QString& message)
{
    RemoteServer& server = Connected<RemoteServer>();
    if (const int client = server.ZServFindClient(command.client); client != RemoteServer::NoClient)
        server.ZServSendToClient(client, reply,
                                 {.projectGuid = command.projectGuid, .value = result, .text = ToStoredText(message)});
}

CommandOutcome RunQueuedCommand(MainFrameCommandInfo& command)
{
    const WorkForOthers asked(command.askedBy);
    const auto run = [&] {
        if (MustWait(command))
            return CommandOutcome::Retry;
        for (const auto family : {RunProjectCommand, RunBatchCommand}) {
            if (const std::optional<CommandOutcome> outcome = family(command))
                return *outcome;
        }
        return RunProgramCommand(command);
    };
    return Guarded("CMainFrame::ProcessCommandQueue", run, CommandOutcome::Done);
}
