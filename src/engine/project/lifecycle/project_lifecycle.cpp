#include "engine/project/lifecycle/project_lifecycle.h"

#include "common/busy.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/message_log.h"
#include "common/log/service_message.h"
#include "common/painted_waits.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/hooks/automatic_export.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/data_logging.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/hooks/script_host.h"
#include "engine/hooks/web_notifications.h"
#include "engine/project/change/change_log.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/lifecycle/kept_backlog.h"
#include "engine/project/lifecycle/opening_mark.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/lifecycle/texts.h"
#include "engine/project/model/interfaces/extras_menu.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/interfaces/project_explorer.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/interfaces/status_window.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/project_thread.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/runtime/outputs.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"

#include <algorithm>

namespace {

constexpr double ControlBarDelayAfterClose = 1.0;
constexpr double SaveWaitSeconds = 30;

ProjectViews& Views()
{
    return Connected<ProjectViews>();
}

/// A path with a drive, a server or a macro stays as it is written.
QString AbsoluteProjectPath(const QString& path)
{
    const QString real = ApplyPathSubstitutions(path);
    return real.startsWith(u'/') || real.contains(u':') || real.contains(u"\\\\") ? path : MakeAbsolutePath(path);
}

void AuditOpening(const CProject& project)
{
    const ProjectOrigin origin = project.settings.origin;
    const ProjectOpenInfo& request = project.document.openInfo;
    if (origin == ProjectOrigin::RemoteView || origin == ProjectOrigin::BatchFile ||
        origin == ProjectOrigin::ReceivedFile || request.audit.Has(OpenAudit::Suppress))
        return;
    if (request.audit.Has(OpenAudit::Plain))
        TheAuditTrail().LogProjectAction(AuditAction::ProjectSaved, &project,
                                         ReadOriginator(project.settings.changeComment));
    else
        TheAuditTrail().LogProjectAction(AuditAction::ProjectOpened, &project,
                                         {.user = request.auditUser, .userId = request.auditUserId});
}

bool IsInUse(const CProject& project)
{
    return project.document.useCount != 0 || project.document.closeScriptRunning;
}

void PostClose(CProject& project)
{
    PostCommand({.code = MF_CMD_CLOSE_PROJECT, .document = project.weak_from_this()});
}

/// Requests for a closed project are dropped. A disk that keeps failing does not hold the close up for ever.
void WaitForPendingSaves(CProject& project)
{
    // The save manager goes by the GUID, which a copy shares with the project that does the recording.
    const bool isCopy = std::ranges::any_of(OpenProjects(), [&](const auto& other) {
        return other.get() != &project && other->settings.guid == project.settings.guid && other->IsMeasuring();
    });
    SaveManager& manager = TheSaveManager();
    const PaintedWaits waits;
    // What has waited for its disk with a unit's batch gets its last attempt now.
    if (project.saving.writeError == WriteErrorState::Reported)
        manager.ResolveFailedSaves(project);
    if (isCopy || manager.WaitForProjectSaved(project, SaveWaitSeconds))
        return;
    manager.ResolveFailedSaves(project);
    if (!manager.WaitForProjectSaved(project, SaveWaitSeconds))
        WriteLogLine(Format("Closed with unsaved data: %s", project.files.path.Get()));
}

void EndRemoteView(CProject& project)
{
    {
        const WaitCursor waitCursor;
        Guarded("ZClientStopProjectSurveillance",
                [&] { Connected<RemoteClient>().ZClientStopProjectSurveillance(project); });
    }
    Connected<ScriptHost>().CallScriptEvent(project, ScriptEvent::StopMeasurement);
    BatchSession& session = Connected<BatchSession>();
    for (int unit = 0; session.HasUnit(unit); ++unit) {
        if (session.UnitProject(unit).get() == &project)
            session.ResetUnit(unit);
    }
}

/// Once, however often the close is put off.
void AnnounceClosing(CProject& project)
{
    if (project.settings.origin == ProjectOrigin::Local)
        Connected<RemoteServer>().ZServNotifyProjectClients(project, ZCLIENT_MSG_CLOSE_PROJECT);
    Connected<StatusWindow>().RemoveStatusBarLinks(project, true);
    if (!project.files.IsUnnamed() && project.document.openKind == OpenKind::Visible && !project.edit.isWorkingCopy &&
        !project.edit.keepsListEntry && !Views().IsShuttingDown()) {
        if (!project.IsRemoteView())
            Connected<ProjectExplorer>().RemoveProjectNode(project.settings.guid);
        Views().ScheduleControlBarUpdate(ControlBarDelay);
    }
    if (project.IsRemoteView())
        EndRemoteView(project);
    if (Connected<ScriptHost>().CallScriptEvent(project, ScriptEvent::ProjectClosed)) {
        project.document.closeScriptRunning = true;
        project.settings.automation.scripts[ScriptEvent::ProjectClosed].enabled = false;
    }
}

void ReleaseBatchFiles(CProject& project)
{
    if (project.settings.origin == ProjectOrigin::BatchFile && !project.edit.isWorkingCopy) {
        RemoveProjectFile(project.files.path, true);
        project.run.condition.Set(ProjectState::BatchFileBusy);
    }
    BatchSession& session = Connected<BatchSession>();
    if (project.batch.linked && session.HasUnit(project.batch.unitIndex)) {
        session.EndUnitBatches(project.batch.unitIndex);
        session.ResetUnit(project.batch.unitIndex);
        project.batch = {};
    }
}

/// The next view of the same project is to find its name free, even if an open dialog still holds this one.
void FreeNameOfReceivedFile(CProject& project)
{
    if (!project.IsRemoteView() || project.remote.serverConnection < 0 || project.files.IsUnnamed())
        return;
    const QString name = "ZEL" + QUuid::createUuid().toString(QUuid::Id128) + ProjectFileExtension;
    const QString aside = JoinPath(GetFileDirectory(project.files.path), name);
    if (RenameFile(project.files.path, aside) == FILE_OK)
        project.files.path = aside;
}

} // namespace

std::shared_ptr<CProject> CreateProject(OpenKind kind)
{
    std::shared_ptr<CProject> project = MakeProject(kind);
    AssertProjectThread(*project);
    if (kind != OpenKind::Hidden)
        AddProjectDocument(project);
    if (kind == OpenKind::Visible)
        Views().OpenBaseWindow(*project);
    return project;
}

bool OnOpenDocument(CProject& project, const QString& path, const DocumentOpenOptions& options)
{
    AssertGuiThread();
    const OpeningMark mark(project);
    Connected<ExtrasMenu>().UpdateExtrasMenu();
    ProjectOpenOptions open{.serverPath = options.serverPath};
    // What nobody at this computer has asked for does not depend on who is logged in.
    open.flags.Assign(ProjectOpenFlag::SkipAccessCheck, options.resumes || WorkForOthers::Asker() == AskedBy::Program);
    if (options.remoteLoad != RemoteLoad::No) {
        project.settings.origin = ProjectOrigin::RemoteView;
        open.flags.Set(ProjectOpenFlag::Quiet);
        open.flags.Assign(ProjectOpenFlag::SkipAccessCheck, options.remoteLoad == RemoteLoad::UncheckedView);
    }
    project.document.openKind = OpenKind::Visible;

    ClearMessageLog();
    SetMessageLogging(true);
    const bool opened = OpenProjectWithBackup(project, AbsoluteProjectPath(path), open) == ProjectOpenResult::Opened;
    SetMessageLogging(false);
    project.document.openFailed = !opened;
    if (!opened)
        return false;

    NoteDrive(GetFileDirectory(project.files.path));
    const ElectronicRecords& records = project.settings.electronicRecords;
    for (const QString& place : {records.destinationFolder, records.database}) {
        if (records.enabled && !place.isEmpty() && AwaitDriveOf(place, "Opening project..."))
            NoteDrive(place);
    }
    RestoreBacklog(project);
    Connected<ProjectExplorer>().RefreshTree();
    AuditOpening(project);
    Connected<WebNotifications>().SetSessionUpdateFlags(WebUpdate::Projects);
    ChangeLastSettings([&](LastSettingsInfo& last) { last.lastProject = project.files.path; });
    Views().ScheduleControlBarUpdate(ControlBarDelay);
    return true;
}

bool ReachDriveOf(const QString& path)
{
    const bool answers = AwaitDriveOf(path, "Opening project...");
    if (!answers)
        ServiceMessageText(Format("The drive does not answer:\n%s", path));
    return answers;
}

std::shared_ptr<CProject> OpenProjectDocument(const QString& path, const DocumentOpenOptions& options)
{
    if (!ReachDriveOf(path))
        return nullptr;
    if (const auto loaded = FindLoadedProject(AbsoluteProjectPath(path)); loaded && OpeningMark::IsOn(*loaded)) {
        ServiceMessageText(Format("The project is already being opened:\n%s", path));
        return nullptr;
    }
    // Not yet a document: questions on the way let the main tick run, which must not meet a half-read project.
    const std::shared_ptr<CProject> project = MakeProject(OpenKind::Visible);
    if (!OnOpenDocument(*project, path, options))
        return nullptr;
    AddProjectDocument(project);
    RefreshAllTitles();
    Connected<ProjectExplorer>().RefreshTree();
    Views().OpenBaseWindow(*project);
    return project;
}

void AssignBatchUnit(CProject& project, const ProjectOpenInfo& request)
{
    BatchSession& session = Connected<BatchSession>();
    const std::shared_ptr<CProject> former = session.UnitProject(request.batchUnit);
    // A unit keeps its project as long as that records a batch.
    const bool isFree = former.get() == &project || session.RunningBatchName(request.batchUnit).isEmpty();
    const int unit = request.batchUnit >= 0 && session.HasUnit(request.batchUnit) && isFree ? request.batchUnit : -1;
    if (unit >= 0) {
        if (former && former.get() != &project) {
            former->batch = {};
            if (!HasUnsavedEdits(*former))
                CloseProject(*former);
        }
        session.ResetUnit(unit);
        session.SetUnitProject(project, unit, true);
    }
    RemoteServer& server = Connected<RemoteServer>();
    if (const int client = server.ZServFindClient(request.remoteClient); client != RemoteServer::NoClient) {
        server.ZServSendToClient(client, ZCLIENT_MSG_OPEN_PROJECT,
                                 {.projectGuid = project.settings.guid,
                                  .value = unit,
                                  .extra = request.clientValue,
                                  .text = ToStoredText(project.files.path.Get())});
    }
}

bool CanCloseFrame(CProject& project)
{
    if (Views().CountViews(project) >= 2)
        return true;
    if (IsInUse(project)) {
        project.document.closePending = true;
        return false;
    }
    if (TheDeviceManagerSettings().projectMultiMode && project.IsMeasuring()) {
        ShowMessage(text::StopBeforeClosing);
        return false;
    }
    return true;
}

void OnChangedViewList(CProject& project)
{
    if (project.document.openFailed || project.document.openedWithoutView || Views().CountViews(project) != 1)
        return;
    Views().ActivateBaseWindow(project);
    if (project.settings.origin == ProjectOrigin::BatchFile && Settings()->batch.closeWithLastWindow &&
        !project.run.condition.Has(ProjectState::BatchFileBusy) && !Views().IsShuttingDown())
        PostClose(project);
}

bool HasUnsavedEdits(const CProject& project)
{
    return project.edit.configModified || project.run.condition.Has(ProjectState::ScreenEditorOpen);
}

bool CloseProject(CProject& project)
{
    AssertProjectThread(project);
    const std::shared_ptr<CProject> keepAlive = project.shared_from_this();
    // Nothing reads or draws the data of a project that is marked as closing.
    if (Connected<PrintQueue>().JobCountOf(project) > 0) {
        project.document.closePending = true;
        return false;
    }
    if (!project.document.closing.exchange(true))
        AnnounceClosing(project);
    Connected<ResourceAnalyses>().SaveRADataPoints(project);
    Connected<AutomaticExport>().FinishExports(project);
    project.document.closePending = IsInUse(project);
    if (project.document.closePending)
        return false;

    if (project.IsMeasuring() && !project.IsRemoteView())
        Connected<MeasurementControl>().RemoveProject(project, true);
    ResetOutputsLeftOn(project);
    Connected<AutomaticExport>().FinishExports(project); // The stop may have queued another.
    WaitForPendingSaves(project);
    // It may have just gone to the alternative folder, from where data come home only with a project file, or come
    // back with other settings than the file there.
    if (project.run.jobs.Take(ProjectJob::SaveProjectFile))
        SaveProjectFile(project);
    KeepBacklog(project);
    Connected<SqlLogging>().KeepLastRows(project);
    ReleaseBatchFiles(project);
    Views().CloseAllViews(project);
    {
        std::scoped_lock lock(DataFileLock());
        project.recorded.checkpoints.clear();
    }
    DropProjectDocument(project);
    FreeNameOfReceivedFile(project);

    if (project.document.openKind == OpenKind::Visible) {
        Connected<WebNotifications>().SetSessionUpdateFlags(WebUpdate::Projects);
        RefreshAllTitles();
    }
    Views().ScheduleControlBarUpdate(ControlBarDelayAfterClose);
    Connected<ExtrasMenu>().UpdateExtrasMenu();
    return true;
}

void ClosePendingProjects()
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (project->document.closeScriptRunning && !TheScriptQueue().HasScriptsOf(*project))
            project->document.closeScriptRunning = false;
        // Until everybody has been told that it closes, its user may go on with it.
        const bool isEdited = HasUnsavedEdits(*project) && !project->document.closing;
        if (project->document.closePending && !IsInUse(*project) && !isEdited)
            CloseProject(*project);
    }
}

void RemoveProjectDocument(std::shared_ptr<CProject>& project)
{
    const std::shared_ptr<CProject> closing = std::exchange(project, nullptr);
    if (!closing)
        return;
    Connected<ResourceAnalyses>().SaveRADataPoints(*closing);
    if (closing->document.openKind == OpenKind::Hidden) {
        WaitForPendingSaves(*closing);
    } else if (IsUserInterfaceThread()) {
        CloseProject(*closing);
        Connected<ProjectExplorer>().RefreshTree();
    } else {
        PostClose(*closing);
    }
}

void BroadcastViewUpdate(WindowKind kind, ProjectViewHint hint)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments())
        Views().UpdateViewsOfKind(*project, kind, hint);
}

void RefreshAllTitles()
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments())
        Views().UpdateAllViews(*project, ProjectViewHint::TitleChanged);
}
