// Listing, loading, starting, stopping and closing the server's projects.

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/start_summary.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/batch_info.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/events/event_log.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/recording/reading/checkpoints.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/saving/project_upkeep.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/directory_groups.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/batch/session/batch_manager.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/wire/peer_path.h"
#include "features/remote/wire/remote_records.h"

namespace {

constexpr double ListStartDelaySeconds = 1;

std::vector<std::shared_ptr<CProject>> ServedProjects()
{
    std::vector<std::shared_ptr<CProject>> projects = ProjectDocuments();
    std::erase_if(projects, [](const auto& project) { return project->IsRemoteView(); });
    return projects;
}

// Questions

void OnCheckProjectAccess(ZServRequest& request)
{
    if (!IsUserAdministrationActive())
        return request.ReplyNumber(true);
    const std::shared_ptr<CProject> project = request.RequiredProject();
    PayloadReader reader = request.Reader();
    const QString user = reader.Line();
    const QString userId = reader.Line();
    if (!reader.AtTextEnd())
        request.client->directoryUser = {user, PayloadReader(reader.RawLine()).Lines(FieldMark)};
    const StatedDirectoryGroups groups(request.client->directoryUser);
    request.ReplyNumber(CheckProjectAccess(project->settings.owners, user, userId));
}

void OnGetProjectCount(ZServRequest& request)
{
    const auto count = static_cast<std::int32_t>(ServedProjects().size());
    WriteTrace(Format("ZSERV GPC: %d", count));
    request.ReplyNumber(count);
}

ZServProjectInfo ZServFillProjectInfo(const CProject& project)
{
    return {.projectPath = project.files.path,
            .channelCount = project.channels.Count(),
            .startTime = project.run.startTime,
            .fileSize = static_cast<std::uint32_t>(GetFileSize64(project.files.path)),
            .projectGuid = project.settings.guid,
            .projectFlags = project.run.condition.Raw(),
            .hideFlags = (project.run.kind.Has(RunKind::Test) ? ZServProjectInfo::TestRun : 0) |
                         (project.run.kind.Has(RunKind::Reference) ? ZServProjectInfo::ReferenceRun : 0),
            .batchUnitName = project.batch.unitName,
            .batchUnit = project.batch.linked ? project.batch.unitIndex : -1,
            .documentKind = static_cast<int>(project.settings.origin),
            .runFlags = project.run.state.Raw()};
}

void OnGetProjectInfo(ZServRequest& request)
{
    const auto index = request.Reader().Get<std::uint32_t>();
    const auto projects = ServedProjects();
    request.ReplyCapped(
        EncodeProjectInfo(index < projects.size() ? ZServFillProjectInfo(*projects[index]) : ZServProjectInfo()));
}

void OnIsProjectLoaded(ZServRequest& request)
{
    const auto project = FindLoadedProject(RequiredPath(PeerProjectPath(request.Text())), ProjectMatch::EitherPath);
    request.ReplyNumber(project ? 1 + project->IsMeasuring() : 0);
}

QString StatusLines(const CProject& project, const QString& user)
{
    const QStringList columns = FormatProjectStatus(project);
    const auto holds = [&](Right right) { return CheckClientUserRight(right, &project, user); };
    const bool mayControl = holds(Right::RemoteStartStop) && !project.batch.linked;
    return Format("%s\n%s\n%d,%d,0,%d,%d,%d,%d,%d,%d,%d,%d\n", project.files.path.Get(),
                  FormatGuid(project.settings.guid), static_cast<int>(columns.size()), project.run.state.Raw(),
                  mayControl, mayControl, mayControl, holds(Right::OpenFromServer), holds(Right::ViewSettings),
                  project.batch.linked, holds(Right::Any), project.settings.origin) +
           JoinLines(columns);
}

void OnGetDAProjects(ZServRequest& request)
{
    const QString user = request.Reader().Line();
    const StatedDirectoryGroups groups(request.client->directoryUser);
    QString text = Format("DAM:\n%d\n", TheEngine().GetProjectCount());
    for (const std::shared_ptr<CProject>& project : ServedProjects()) {
        if (!project->remote.hiddenFromStatus && !project->run.condition.Has(ProjectState::NeverSaved))
            text += StatusLines(*project, user);
    }
    request.ReplyCapped(WireText(text + FieldMark + "E\n"));
}

// Work for the main tick

/// For the project that the request names. The client then awaits an answer, also when it is not open any more.
void PostForProject(const ZServRequest& request, MainFrameCommandInfo command)
{
    command.projectGuid = request.header.guid;
    request.Post(command);
}

/// Under another name it could be the data of another project.
bool IsDataPlaceOf(const CProject& project, const QString& path)
{
    const FolderSettings folders = Settings()->folders;
    const QString name = GetFileNameOfPath(project.files.path);
    return IsAbsolutePeerPath(path) && GetFileNameOfPath(path).compare(name, Qt::CaseInsensitive) == 0 &&
           (LiesInFolder(path, GetFileDirectory(project.files.path)) ||
            LiesInFolder(path, GetProgramFolders().projects) ||
            (folders.useAlternativeSaving && LiesInFolder(path, folders.alternativeSaving)));
}

/// Whoever asks for a start stands behind all that it needs, in a line that a tab begins.
LoginInfo StarterOf(const ZServRequest& request)
{
    const QStringList lines = request.Reader().Lines();
    const QStringList fields = lines.value(lines.size() - 1).split(u'\t');
    return fields.size() == 3 ? LoginInfo{fields[1], fields[2]} : LoginInfo();
}

/// The lines of a start: the number of the automatic file, the place of the data, the file's name and its interval.
QString CheckedStartLines(const ZServRequest& request, const CProject& project)
{
    QStringList lines = request.Reader().Lines();
    if (lines.size() < 3)
        return {};
    if (!IsDataPlaceOf(project, lines[1]) || IsSamePath(lines[1], project.files.path))
        lines[1] = project.files.dataBasePath;
    RequireOfPeer(std::ranges::none_of(lines[2], IsPathSeparator));
    return JoinLines(lines);
}

void OnStartProject(ZServRequest& request)
{
    const std::shared_ptr<CProject> project = request.Project();
    const LoginInfo user = StarterOf(request);
    PostForProject(request,
                   {.code = MF_CMD_START_PROJECT,
                    .text1 = project ? CheckedStartLines(request, *project) : QString(),
                    .text2 = user.name,
                    .text3 = user.userId,
                    .param2 = StartOptionsOfRequest(request.header.p5) | static_cast<int>(StartOption::Silent)});
}

void OnLoadProject(ZServRequest& request)
{
    const QStringList lines = request.Reader().Lines();
    const bool hasUser = lines.size() > 2;
    if (hasUser)
        request.RequireRight({Right::RemoteOpenProject, Right::StartMeasurement}, nullptr, lines[1]);
    request.Post({.code = MF_CMD_OPEN_PROJECT,
                  .text1 = RequiredPath(PeerProjectPath(lines.value(0))),
                  .text2 = hasUser ? lines[1] : QString(),
                  .text3 = hasUser ? lines[2] : QString(),
                  .value = request.header.p5});
}

void OnCloseProject(ZServRequest& request)
{
    std::shared_ptr<CProject> project;
    const auto session = TheBatchManager().Snapshot();
    if (const int unit = std::max(request.header.p5, 0) - 1;
        session->HasUnit(unit) && session->units[unit].project.expired())
        project = ZServFindProject(session->units[unit].projectGuid);
    if (!project && !(project = request.Project()))
        return;
    request.RequireRight({Right::RemoteCloseProject, Right::CloseProject}, project.get(), request.Reader().Line());
    request.Post({.code = MF_CMD_CLOSE_PROJECT, .text1 = request.Text(), .value = 1, .param2 = 1, .document = project});
}

void OnStartProjectList(ZServRequest& request)
{
    constexpr int ListModeCount = 3;
    PayloadReader reader = request.Reader();
    const QString path = RequiredPath(PeerPath(reader.Line()));
    if (request.header.p5 != static_cast<int>(ProjectListMode::Load))
        request.RequireRight({Right::StartMeasurement, Right::RemoteStartStop}, nullptr, PayloadReader(reader).Line());
    request.Post({.code = MF_CMD_START_PROJECT_LIST,
                  .text1 = path + u'\n' + reader.Text(),
                  .value = CheckedIndex(request.header.p5, ListModeCount),
                  .dueTime = GetLocalTimeSeconds() + ListStartDelaySeconds});
}

void OnCloseIdleProjects(ZServRequest& request)
{
    request.Post({.code = MF_CMD_CLOSE_ALL_PROJECTS, .text1 = request.Text(), .value = 1});
}

/// For what only a user does, by hand. He must have logged in where the settings demand the same users.
void RequireControl(const ZServRequest& request, const CProject& project, const QString& user, Right localRight)
{
    const auto users = Users();
    if (user.isEmpty() && !request.client->serviceCompanion && users->IsActive() &&
        users->settings.loginOptions.Has(LoginOption::LOGIN_CHECK_SAME_ADMINISTRATION)) {
        AddDeviceMessage(MessageKind::SystemInformation, "A client without a login may not stop or pause projects.");
        throw BadPayload();
    }
    request.RequireRight({Right::RemoteStartStop, localRight}, &project, user);
}

void OnStopProject(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const QString user = reader.Line();
    const QString userId = reader.Line();
    if (const std::shared_ptr<CProject> project = request.Project()) {
        RequireControl(request, *project, user, Right::StopMeasurement);
        // At once, as a start that waits for devices lets other commands pass.
        TheDAManager().GiveUpStarts(*project);
    }
    PostForProject(request, {.code = MF_CMD_REMOTE_STOP, .text1 = user, .text2 = userId, .param2 = 1});
}

void OnTestProject(ZServRequest& request)
{
    const LoginInfo user = StarterOf(request);
    PostForProject(request, {.code = MF_CMD_REMOTE_TEST, .text2 = user.name, .text3 = user.userId, .param2 = 1});
}

void OnUpdateDevices(ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    PostForProject(request, {.code = MF_CMD_UPDATE_DEVICES, .text1 = reader.Line(), .text2 = reader.Line()});
}

template <MainFrameCommand Code>
void PostWithGuid(ZServRequest& request)
{
    request.Post({.code = Code, .projectGuid = request.header.guid});
}

// Changes that are made at once

/// Without the project the request has no effect, and succeeds.
template <void (*Change)(CProject&, ZServRequest&)>
void WithProject(ZServRequest& request)
{
    if (const std::shared_ptr<CProject> project = request.Project())
        Change(*project, request);
}

void ZServLogEvent(CProject& project, ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const QString text = reader.Line();
    RequireOfPeer(!project.saving.underMaintenance &&
                  AddEventLogEntry(project, text, 0, {.userName = reader.Line(), .userId = reader.Line()}));
}

void Pause(CProject& project, ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const QString user = reader.Line();
    const bool pause = request.header.p5 != 0;
    RequireControl(request, project, user, Right::PauseMeasurement);
    if (project.IsMeasuring() && (pause ? PauseProject(project) : ContinueProject(project)))
        TheAuditTrail().LogProjectAction(pause ? AuditAction::MeasurementPaused : AuditAction::MeasurementContinued,
                                         &project, {.user = user, .userId = reader.Line()});
}

/// A client has the project brought home from the alternative saving folder.
void SetPath(CProject& project, ZServRequest& request)
{
    const QString path = RequiredPath(PeerProjectPath(request.Text()));
    const QString home = project.settings.home.path;
    if (home.isEmpty() || IsSamePath(home, project.files.path))
        return;
    RequireOfPeer(IsSamePath(path, home) && !project.IsMeasuring() && WaitForQueuedData(project));
    const std::scoped_lock dataLock(DataFileLock());
    const SaveHold hold(project);
    RequireOfPeer(ReturnProjectHome(project));
}

/// A client has moved or deleted data.
void UpdateFileInfo(CProject& project, ZServRequest&)
{
    ForgetRecordedPositions(project);
    UpdateDataFileInfo(project);
}

void DeleteData(CProject& project, ZServRequest& request)
{
    const bool events = request.header.p5 == DeleteEventLog;
    RequireOfPeer(!IsRecordedElsewhere(project));
    if (!events && request.header.p5 != DeleteAlarmLogs)
        return;
    RequireOfPeer(events ? RemoveProjectData(project) : DeleteAlarmFiles(project));
    PayloadReader reader = request.Reader();
    const QString user = reader.Line();
    if (!request.client->serviceCompanion) // which writes it into the same trail
        TheAuditTrail().LogProjectAction(events ? AuditAction::EventLogDeleted : AuditAction::AlarmHistoryDeleted,
                                         &project, {.user = user, .userId = reader.Line()});
}

void SetManualSaving(CProject& project, ZServRequest& request)
{
    const ProjectLock lock(project);
    project.recording.forcedSaves = CheckedIndex(request.header.p5, INT_MAX);
}

void RemoveReferenceData(CProject& project, ZServRequest&)
{
    RequireOfPeer(RemoveZeroMeasurement(project) && SaveConfiguration(project, true));
}

} // namespace

void AddProjectRequests(RequestTable& table)
{
    using enum RequestHandler::Rule;
    table.Add(ZSERV_CMD_CHECK_PROJECT_ACCESS, {OnCheckProjectAccess, OnGuiThread});
    table.Add(ZSERV_CMD_GET_PROJECT_COUNT, {OnGetProjectCount, OnGuiThread});
    table.Add(ZSERV_CMD_GET_PROJECT_INFO, {OnGetProjectInfo, OnGuiThread});
    table.Add(ZSERV_CMD_IS_PROJECT_LOADED, {OnIsProjectLoaded, OnGuiThread});
    table.Add(ZSERV_CMD_GET_DA_PROJECTS, {OnGetDAProjects, OnGuiThread});

    table.Add(ZSERV_MSG_START_PROJECT, {OnStartProject, OnGuiThread});
    table.Add(ZSERV_MSG_STOP_PROJECT, {OnStopProject, OnGuiThread});
    table.Add(ZSERV_MSG_LOAD_PROJECT, {OnLoadProject});
    table.Add(ZSERV_MSG_DA_START_PROJECT, {OnTestProject, OnGuiThread});
    table.Add(ZSERV_MSG_CLOSE_PROJECT_WINDOWS, {PostWithGuid<MF_CMD_CLOSE_PROJECT_WINDOWS>});
    table.Add(ZSERV_MSG_CLOSE_PROJECT, {OnCloseProject, OnGuiThread});
    table.Add(ZSERV_MSG_START_PROJECT_LIST, {OnStartProjectList});
    table.Add(ZSERV_MSG_CLOSE_IDLE_PROJECTS, {OnCloseIdleProjects});
    table.Add(ZSERV_MSG_UPDATE_DEVICES, {OnUpdateDevices});

    table.Add(ZSERV_MSG_LOG_EVENT, {WithProject<ZServLogEvent>, OnGuiThread});
    table.Add(ZSERV_MSG_PAUSE_PROJECT, {WithProject<Pause>, OnGuiThread});
    table.Add(ZSERV_MSG_SET_PROJECT_PATH, {WithProject<SetPath>, OnGuiThread});
    table.Add(ZSERV_MSG_UPDATE_DATA_FILE_INFO, {WithProject<UpdateFileInfo>, OnGuiThread});
    table.Add(ZSERV_MSG_DELETE_DATA, {WithProject<DeleteData>, OnGuiThread});
    table.Add(ZSERV_MSG_SET_MANUAL_SAVING, {WithProject<SetManualSaving>, OnGuiThread});
    table.Add(ZSERV_MSG_REMOVE_REFERENCE_DATA, {WithProject<RemoveReferenceData>, OnGuiThread});
}
