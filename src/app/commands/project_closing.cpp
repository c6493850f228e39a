#include "app/commands/project_closing.h"

#include "app/commands/rules/rules.h"
#include "app/commands/texts.h"
#include "app/core/texts.h"
#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/log/step_trace.h"
#include "common/painted_waits.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/runtime/texts.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "workbench/main/view_closing.h"

namespace {

constexpr int ServerWaitRounds = 11;
constexpr int ServerWaitMilliseconds = 1000;
constexpr auto CloseInServiceQuestion = "Close also project in service?";

QByteArray UserLines()
{
    return FormatStored("%s\n%s\n", GetCurrentUserName(), GetUserId());
}

QString OriginText(const CProject& project)
{
    return project.IsRemoteView() ? "Client" : "";
}

/// A client states its user, who may have no name there. Otherwise it is the one who is logged in here.
bool MayClose(const CProject& project, const QString& userName, bool askedByClient)
{
    const Right right =
        project.settings.origin == ProjectOrigin::BatchFile ? Right::LoadBatchFile : Right::CloseProject;
    return askedByClient ? CheckClientUserRight(right, &project, userName) : CheckUserRight(right, &project);
}

RequestResult AskToCloseOnServer(const CProject& project)
{
    if (!project.IsRemoteView() || !HasRight(Right::RemoteCloseProject, project) || IsMeasuringOnServer(project))
        return REQ_NO;
    const PromptText question = IsServiceClient() ? PromptText(CloseInServiceQuestion) : text::CloseOnServerQuestion;
    return ShowRequestDialog(text::ZelkMessage, question, text::Yes, text::No);
}

/// The user has chosen the server, so silence would mean that it has closed them.
bool SendToServer(int server, ZServMessage message, const QUuid& project = {})
{
    const bool sent =
        Connected<RemoteClient>().ZClientSendMessage(server, message, {.projectGuid = project, .text = UserLines()});
    if (!sent)
        ServiceMessage(text::OperationFailed);
    return sent;
}

void CloseIdleProjectsOfServer(int server)
{
    if (!SendToServer(server, ZSERV_MSG_CLOSE_IDLE_PROJECTS))
        return;
    const WaitCursor waitCursor;
    const PaintedWaits waits;
    for (int round = 0; round < ServerWaitRounds; ++round) {
        SleepMilliseconds(ServerWaitMilliseconds);
        if (!Connected<RemoteCommands>().HasIdleServerProjects(server))
            return;
    }
}

} // namespace

void CloseIdleProjects(const QString& userName, const QString& userId, bool askedByClient)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (IsBeingEdited(*project) || project->IsMeasuring() || project->batch.linked ||
            !MayClose(*project, userName, askedByClient))
            continue;
        TheAuditTrail().LogProjectAction(
            AuditAction::ProjectClosed, project.get(),
            {.text = askedByClient ? "Server" : OriginText(*project), .user = userName, .userId = userId});
        CloseProject(*project);
    }
}

void CloseProjectInteractive(CProject& project)
{
    const std::shared_ptr<CProject> keepAlive = project.shared_from_this();
    TraceStep("OFC2");
    if (!CloseConfiguration(project))
        return;
    const RequestResult onServer = AskToCloseOnServer(project);
    if (onServer == REQ_CANCEL)
        return;
    TraceStep("OFC5");
    TheAuditTrail().LogProjectAction(AuditAction::ProjectClosed, &project, {OriginText(project)});
    CloseProject(project);
    TraceStep("OFC7");
    if (onServer == REQ_YES)
        SendToServer(project.remote.serverConnection, ZSERV_MSG_CLOSE_PROJECT, project.settings.serverGuid);
    TraceStep("OFC9");
    Connected<ProjectViews>().ScheduleControlBarUpdate(ControlBarDelay);
}

void CloseAllProjectsCommand()
{
    const int server = Connected<RemoteClient>().ProjectServerConnection();
    const RequestResult onServer =
        server >= 0 && CheckUserRight(Right::RemoteCloseProject)
            ? ShowRequestDialog(text::ZelkMessage, text::CloseAllOnServerQuestion, text::Server, text::ClientButton)
            : REQ_NO;
    if (onServer == REQ_CANCEL)
        return;
    CloseIdleProjects(GetCurrentUserName(), GetUserId(), false);
    if (onServer == REQ_YES)
        CloseIdleProjectsOfServer(server);
    Connected<ProjectViews>().ScheduleControlBarUpdate(ControlBarDelay);
}
