#include "engine/acquisition/manager/manager_commands.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/log/step_trace.h"
#include "common/strings/stored_text.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/acquisition/manager/start_summary.h"
#include "engine/acquisition/manager/texts.h"
#include "engine/acquisition/manager/unattended_start.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/script_host.h"
#include "engine/project/file/texts.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/status_window.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "platform/stop_signal.h"

#include <algorithm>

namespace {

constexpr double StopPatienceSeconds = 120;
constexpr int StopWaitStepMilliseconds = 50;

ManagedProject Describe(const CProject& project)
{
    return {.guid = project.settings.guid,
            .path = project.files.path,
            .name = ShownProjectName(project),
            .measuring = project.IsMeasuring(),
            .polling = project.run.state.Has(RunState::Polling),
            .startable = !project.IsMeasuring() && project.settings.origin == ProjectOrigin::Local &&
                         !project.batch.linked && !project.run.condition.Has(ProjectState::NeverSaved) &&
                         CheckUserRight(Right::StartMeasurement, &project),
            .mayView = CheckUserRight(Right::Any, &project),
            .mayPause = CheckUserRight(Right::PauseMeasurement, &project),
            .mayStop = CheckUserRight(Right::StopMeasurement, &project),
            .status = FormatProjectStatus(project)};
}

/// Null when it has stopped meanwhile, or the user lacks the right.
std::shared_ptr<CProject> FindRunning(const ManagedProject& entry, Right right)
{
    std::shared_ptr<CProject> project = TheEngine().FindRunningProject(entry.guid);
    return project && CheckUserRight(right, project.get()) ? project : nullptr;
}

StartResult StartHere(CProject& project)
{
    if (!CheckUserRight(Right::StartMeasurement, &project))
        return StartResult::Refused;
    const StartResult result = TheDAManager().Start({.project = &project, .windows = StartWindowOption::Ask});
    if (result == StartResult::Started)
        TheAuditTrail().LogProjectAction(AuditAction::MeasurementStarted, &project);
    return result;
}

/// Those of a server are switched there.
QString OutputsHere(bool isLocal, OutputsStayingOn when)
{
    return isLocal ? DescribeOutputsStayingOn(when) : QString();
}

/// True for pausing; nothing when cancelled.
std::optional<bool> AskToPause(const ManagedProjects& projects, const QString& outputs)
{
    if (projects.size() > 1) {
        const RequestResult answer =
            ShowRequestDialog(text::ZelkServiceMessage, LoadResourceText(text::PauseSeveralQuestion) + outputs,
                              text::PauseSeveralButton, text::Continue);
        return answer == REQ_CANCEL ? std::nullopt : std::optional(answer == REQ_YES);
    }
    const bool pause = projects.front().polling;
    const QString question = Format(pause ? text::PauseOneQuestion : text::ContinueOneQuestion, projects.front().name);
    return AskQuestion(pause ? question + outputs : question) == REQ_CONFIRMED ? std::optional(pause) : std::nullopt;
}

bool AwaitStopResult(const QUuid& guid)
{
    for (double lastSign = GetPerformanceSeconds();
         GetPerformanceSeconds() - lastSign < StopPatienceSeconds && !platform::IsStopRequested();) {
        if (Connected<RemoteClient>().ZClientTakeMessage(guid, ZCLIENT_MSG_STOP_RESULT))
            return true;
        SleepMilliseconds(StopWaitStepMilliseconds);
        PumpOneMessage();
        if (Connected<ScriptHost>().TakeReplyWaitRestart())
            lastSign = GetPerformanceSeconds();
    }
    return false;
}

} // namespace

ManagedProjects ManagerCommands::ReadRunningProjects()
{
    ManagedProjects projects;
    if (IsLocal()) {
        const auto running = TheEngine().RunningProjects();
        for (const auto& project : *running)
            projects.push_back(Describe(*project));
    } else {
        m_remoteProjects = Connected<RemoteManager>().ReadRemoteStatus(m_server).value_or(m_remoteProjects);
        projects = m_remoteProjects;
    }
    std::erase_if(projects, [](const ManagedProject& project) { return !project.measuring || !project.mayView; });
    return projects;
}

ManagedProjects ManagerCommands::StartableProjects() const
{
    ManagedProjects projects = m_remoteProjects;
    if (IsLocal()) {
        for (const auto& project : ProjectDocuments()) {
            if (!project->IsMeasuring())
                projects.push_back(Describe(*project));
        }
    }
    std::erase_if(projects, [](const ManagedProject& project) { return !project.startable; });
    std::ranges::stable_sort(projects, {}, [](const ManagedProject& project) { return project.name.toCaseFolded(); });
    return projects;
}

std::shared_ptr<CProject> ManagerCommands::FindOnlineCopy(const QUuid& guid) const
{
    return FindViewOfServer(guid, m_server);
}

bool ManagerCommands::Start(const ManagedProjects& projects)
{
    bool makeWay = false;
    for (const ManagedProject& entry : projects) {
        StartResult result = StartResult::Refused;
        if (!IsLocal()) {
            if (Connected<RemoteManager>().StartProject(m_server, entry))
                result = StartResult::Started;
        } else if (const auto project = FindProjectDocument(entry.guid)) {
            result = StartHere(*project);
            makeWay =
                makeWay || (result == StartResult::Started && Connected<StatusWindow>().IsStatusBarMode(*project));
        }
        if (result != StartResult::Refused)
            continue;
        const QString failure = Format(text::ManagerStartFailed, entry.name);
        if (&entry == &projects.back())
            ServiceMessageText(failure);
        else if (ShowRequestDialog(text::ZelkMessage, failure, text::Continue, {}) != REQ_YES)
            break;
    }
    return makeWay;
}

void ManagerCommands::PauseOrContinue(const ManagedProjects& projects)
{
    const std::optional<bool> pause =
        projects.empty() ? std::nullopt : AskToPause(projects, OutputsHere(IsLocal(), OutputsStayingOn::WhilePaused));
    if (!pause)
        return;
    bool reached = true;
    for (const ManagedProject& entry : projects) {
        if (!IsLocal()) {
            reached &= !entry.mayPause || Connected<RemoteManager>().PauseProject(m_server, entry, *pause);
        } else if (const auto project = FindRunning(entry, Right::PauseMeasurement);
                   project && (*pause ? PauseProject(*project) : ContinueProject(*project))) {
            TheAuditTrail().LogProjectAction(
                *pause ? AuditAction::MeasurementPaused : AuditAction::MeasurementContinued, project.get());
        }
    }
    if (!reached)
        ServiceMessage(text::OperationFailed);
}

void ManagerCommands::Remove(const ManagedProjects& projects)
{
    if (projects.empty())
        return;
    const QString outputs = OutputsHere(IsLocal(), OutputsStayingOn::AfterStop);
    const RequestResult answer =
        projects.size() > 1
            ? AskQuestion(text::ZelkServiceMessage, LoadResourceText(text::StopSelectedQuestion) + outputs)
            : AskQuestion(Format(text::StopOneQuestion, projects.front().name) + outputs);
    if (answer != REQ_CONFIRMED)
        return;
    if (!IsLocal())
        return StopRemotely(projects);
    for (const ManagedProject& entry : projects) {
        if (const auto project = FindRunning(entry, Right::StopMeasurement)) {
            TheAuditTrail().LogProjectAction(AuditAction::MeasurementStopped, project.get());
            TheDAManager().RemoveProject(*project);
        }
    }
}

void ManagerCommands::RemoveAll()
{
    if (AskQuestion(LoadResourceText(text::StopAllQuestion) + OutputsHere(IsLocal(), OutputsStayingOn::AfterStop)) !=
        REQ_CONFIRMED)
        return;
    if (IsLocal())
        StopAllProjects(false, true);
    else
        StopRemotely(ReadRunningProjects());
}

void ManagerCommands::StopRemotely(const ManagedProjects& projects)
{
    bool reached = true;
    std::optional<MessageWindow> window(std::in_place, text::StoppingMeasurement, PromptText());
    for (const ManagedProject& entry : projects) {
        if (!entry.mayStop)
            continue;
        window->SetText(entry.name);
        const bool isSent = Connected<RemoteClient>().ZClientSendMessage(
            m_server, ZSERV_MSG_STOP_PROJECT,
            {.projectGuid = entry.guid, .text = FormatStored("%s\n%s\n", GetCurrentUserName(), GetUserId())});
        reached &= isSent;
        if (!isSent || !AwaitStopResult(entry.guid))
            continue;
        if (const auto copy = FindOnlineCopy(entry.guid)) {
            copy->run.condition.Set(ProjectState::MeasurementEnded);
            TheAuditTrail().LogAction(AuditAction::MeasurementStopped, entry.path);
        }
    }
    window.reset();
    SyncDeviceStatusFromService();
    ScheduleBarUpdate();
    if (!reached)
        ServiceMessage(text::OperationFailed);
}

bool ManagerCommands::LoadAndStart(const QString& path)
{
    if (!IsLocal()) {
        return Connected<RemoteClient>().ZClientIsProjectInUseOnServer(m_server, path, true) ==
                   RemoteProjectUse::Measuring ||
               Connected<RemoteManager>().LoadAndStartProject(m_server, path);
    }
    std::shared_ptr<CProject> project = FindLoadedProject(path);
    if (!project || project->document.openKind == OpenKind::Hidden)
        project = OpenProjectDocument(path);
    return project && StartHere(*project) > StartResult::Refused;
}

void ManagerCommands::LoadProjects()
{
    const QStringList files = IsLocal() || m_server == LocalServiceConnection
                                  ? SelectProjectFiles(text::SelectProject)
                                  : Connected<RemoteManager>().SelectRemoteFiles(m_server);
    for (const QString& file : files) {
        if (!LoadAndStart(file) && &file != &files.back() &&
            AskQuestion(Format(text::LoadFailed, GetFileBaseName(file))) != REQ_CONFIRMED)
            return;
    }
}

void ManagerCommands::LoadProjectList()
{
    const QString path = SelectProjectListFile();
    if (path.isEmpty())
        return;
    TraceStep("DAView::OnDaLoadProjectList");
    TheDAManager().StartProjectList({.path = path, .remoteServer = m_server});
}
