#include "app/core/queued_commands.h"

#include "common/connector.h"
#include "common/files/lost_drives.h"
#include "common/log/service_message.h"
#include "common/time/clock.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"

#include <QApplication>

namespace {

constexpr double UnitRetrySeconds = 1;
constexpr double UnitPatienceSeconds = 30;

BatchRequest RequestFor(const MainFrameCommandInfo& command, int unit)
{
    return {.unit = unit,
            .client = Connected<RemoteServer>().ZServFindClient(command.client),
            .value = command.value,
            .options = command.param2,
            .texts = {command.text1, command.text2, command.text3, command.text4}};
}

/// The unit's project may still be on its way from the server.
CommandOutcome ConfigureUnitWhenOpen(BatchSession& session, MainFrameCommandInfo& command)
{
    if (!session.HasUnit(command.value))
        return CommandOutcome::Done;
    Connected<ProjectViews>().ScheduleControlBarUpdate(0);
    if (session.UnitProject(command.value)) {
        session.ConfigureUnitBatch(command.value);
        return CommandOutcome::Done;
    }
    const double now = GetPerformanceSeconds();
    if (command.firstTryTime == 0)
        command.firstTryTime = now;
    command.dueTime = GetLocalTimeSeconds() + UnitRetrySeconds;
    return now - command.firstTryTime < UnitPatienceSeconds ? CommandOutcome::Retry : CommandOutcome::Done;
}

/// A stop that comes while its start waits must not overtake it, nor may the next start overtake that stop.
bool AwaitsEarlierOrder(const MainFrameCommandInfo& command)
{
    const MainFrameCommand other = command.code == MF_CMD_BATCH_START ? MF_CMD_BATCH_STOP : MF_CMD_BATCH_START;
    return TheCommandQueue().HasEarlier(
        [&](const MainFrameCommandInfo& queued) { return queued.code == other && queued.param4 == command.param4; });
}

/// An order waits while the drive of its batch is slow, so that the other units do not; and while the session starts,
/// since that gets its units one by one. But it does not wait for the answer to a question of that start: this may take
/// hours, and a controller would take the ordered batch for a running one.
bool MustWait(BatchSession& session, MainFrameCommandInfo& command)
{
    constexpr double LookSeconds = 0.1;
    const std::shared_ptr<CProject> project = session.UnitProject(command.param4);
    const bool isThere = project && project->IsMeasuring();
    const bool isComing = session.IsChanging() && !QApplication::activeModalWidget();
    if (!AwaitsEarlierOrder(command) && !(isThere ? IsDriveLate(project->files.path) : isComing))
        return false;
    command.dueTime = GetLocalTimeSeconds() + LookSeconds;
    return true;
}

void StartBatch(BatchSession& session, MainFrameCommandInfo& command)
{
    const int unit = command.param4;
    CollectedMessages().clear();
    session.StartRequestedBatch(RequestFor(command, unit));
    const std::shared_ptr<CProject> project = session.UnitProject(unit);
    command.projectGuid = project ? project->settings.guid : QUuid();
    ReplyToClient(command, ZCLIENT_MSG_START_RESULT, !session.RunningBatchName(unit).isEmpty(), CollectedMessages());
}

void RunRequestedSession(BatchSession& session, const MainFrameCommandInfo& command)
{
    CollectedMessages().clear();
    const bool isLoaded = session.IsLoaded() && session.SessionFile().compare(command.text1, Qt::CaseInsensitive) == 0;
    const bool started = !session.IsActive() && (isLoaded || session.Load(command.text1)) && session.StartSession();
    ReplyToClient(command, ZCLIENT_MSG_SESSION_RESULT, started, CollectedMessages());
}

void PrintBatchFile(const MainFrameCommandInfo& command)
{
    const std::shared_ptr<CProject> project = Connected<BatchFiles>().OpenBatchFile(command.text2, command.text1);
    if (!project || !command.printRequest)
        return;
    if (command.code == MF_CMD_PRINT_BATCH_GRAPHIC) {
        Connected<PrintQueue>().QueueGraphicPrintJob(*project, command.printRequest->graphic);
        return;
    }
    NumericPrintRequest request = command.printRequest->numeric;
    request.range = {};
    request.documentName = command.text3;
    request.closeProject = true;
    Connected<PrintQueue>().QueueNumericPrintJob(*project, request);
}

} // namespace

std::optional<CommandOutcome> RunBatchCommand(MainFrameCommandInfo& command)
{
    BatchSession& session = Connected<BatchSession>();
    const QStringList lines = command.text1.split(u'\n');
    switch (command.code) {
    case MF_CMD_BATCH_START:
        if (MustWait(session, command))
            return CommandOutcome::Retry;
        StartBatch(session, command);
        break;
    case MF_CMD_BATCH_STOP:
        if (MustWait(session, command))
            return CommandOutcome::Retry;
        session.StopRequestedBatch(RequestFor(command, command.param4));
        break;
    case MF_CMD_BATCH_UNIT_CONFIG:
        session.ConfigureUnit(RequestFor(command, command.value));
        break;
    case MF_CMD_BATCH_PREPARE:
        session.PrepareWaitingBatch(command.value, lines.first(), lines.value(1));
        session.UpdateUnit(command.value);
        Connected<ProjectViews>().ScheduleControlBarUpdate(0);
        break;
    case MF_CMD_BATCH_UNIT_RETRY:
        return ConfigureUnitWhenOpen(session, command);
    case MF_CMD_LOAD_BATCH_SESSION:
        RunRequestedSession(session, command);
        break;
    case MF_CMD_BATCH_SESSION_COMMAND:
        lines.size() > 2 ? session.Stop(lines[1], lines[2]) : session.Stop({}, {});
        break;
    case MF_CMD_CONNECT_BATCH_SESSION:
        if (const std::optional<int> connection = session.RemoteConnection();
            connection && Connected<RemoteClient>().IsServerConnected(*connection))
            Connected<RemoteClient>().ConnectToRemoteBatchSession(*connection);
        break;
    case MF_CMD_OPEN_PRINT_GRAPH:
        if (command.printRequest)
            Connected<PrintQueue>().OpenPrintGraph(command.printRequest->graphic);
        break;
    case MF_CMD_PRINT_BATCH_GRAPHIC:
    case MF_CMD_PRINT_BATCH_NUMERIC:
        PrintBatchFile(command);
        break;
    default:
        return std::nullopt;
    }
    return CommandOutcome::Done;
}
