#include "features/remote/client/server_operations.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/message_log.h"
#include "common/log/service_message.h"
#include "common/strings/stored_text.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/engine_views.h"
#include "engine/acquisition/engine/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/autofiles/auto_file_change.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/settings/users/users.h"
#include "features/remote/client/client_requests.h"
#include "features/remote/texts.h"

#include <QScopedValueRollback>

namespace {

constexpr double StartPatienceSeconds = 120;
constexpr double LoadPatienceSeconds = 20;
constexpr double LoadPauseSeconds = 1;
constexpr int SilentDeviceNote = 2;

/// The project whose automatic files the user is asked about. Null when its files cannot be seen from here; the server
/// then chooses the file itself.
std::shared_ptr<CProject> ProjectWithFiles(const RemoteStartRequest& request)
{
    if (request.code == ZSERV_MSG_START_BATCH)
        return nullptr;
    if (request.view)
        return request.view->settings.autoFile.IsOn() && request.view->files.derivedBasePath.IsEmpty() ? nullptr
                                                                                                       : request.view;
    const auto identity = ReadProjectFileGuid(request.path);
    const std::shared_ptr<CProject> project = MakeProject();
    const bool opened =
        identity && identity->guid == request.serverGuid &&
        OpenProjectWithBackup(*project, request.path, {.flags = ProjectOpenFlag::Quiet}) == ProjectOpenResult::Opened;
    return opened ? project : nullptr;
}

QString AutoFileLines(const CProject& project)
{
    const AutoFileState& files = project.autoFiles;
    return Format("%d\n%s\n%s\n%.15g\n", files.number, project.files.dataBasePath.Get(), files.nextName.Get(),
                  files.intervalSeconds);
}

/// The notes of that number in a refusal; with 0 what is meant for the user.
QStringList NotesOf(const RemotePayload& answer, int number)
{
    QStringList notes;
    for (const QString& line : FromStoredText(answer.text).split(u'\n', Qt::SkipEmptyParts)) {
        if (const NumberedText note = SplitNumberedText(line); note.number == number)
            notes += note.text;
    }
    return notes;
}

bool AgreesToSuspend(const RemotePayload& answer)
{
    const QStringList notes = NotesOf(answer, SilentDeviceNote);
    QStringList names;
    for (const QString& note : notes)
        names += note.section(u'\t', 1);
    const bool allowed = static_cast<StartResult>(answer.value) == StartResult::SilentDevicesSuspendable;
    if (!Connected<EngineViews>().AskToSuspendDevices(names, allowed) || !allowed)
        return false;
    const auto unable = std::ranges::find_if(notes, [](const QString& note) { return LeadingInt(note) == 0; });
    if (unable != notes.end())
        ServiceMessageFormat(text::SuspendNotSupported, unable->section(u'\t', 1));
    return unable == notes.end();
}

/// The server's verdict; one that never came is a refusal without words.
RemotePayload AskToStart(ZClient& client, const RemoteStartRequest& request, StartOptions options, const QString& lines)
{
    // Not while the user is asked, who may be away: his alarms would wait too.
    const ServerPause pause(client);
    if (!client.ZClientSendMessage(
            request.connection, request.code,
            {request.serverGuid, RequestOfStartOptions(options), request.batchUnit, ToStoredText(lines)}))
        return {};
    const MessageWindow window(GetFileBaseName(request.path), text::StartingOnServer);
    const auto answer =
        AwaitAnswer(client, request.connection, request.serverGuid, {ZCLIENT_MSG_START_RESULT}, StartPatienceSeconds,
                    [&] { return !request.view || !request.view->document.closing; });
    return answer ? answer->payload : RemotePayload();
}

bool Negotiate(ZClient& client, const RemoteStartRequest& request, StartOptions always, const QString& lines)
{
    for (StartOptions options = StartOption::RemoteRequest;;) {
        const RemotePayload answer = AskToStart(client, request, options | always, lines);
        switch (static_cast<StartResult>(answer.value)) {
        case StartResult::Started:
        case StartResult::AlreadyRunning:
            return true;
        case StartResult::SilentDevices:
        case StartResult::SilentDevicesSuspendable:
            if (!AgreesToSuspend(answer))
                return false;
            options = StartOption::NeverSuspend;
            break;
        case StartResult::SuspendedDevices:
            if (!Connected<StartDialogs>().ConfirmSuspendedDevices(NotesOf(answer, SuspendedDeviceNote)))
                return false;
            options = StartOption::LogSuspended;
            break;
        default:
            const QString reason = NotesOf(answer, 0).join(u'\n');
            ServiceMessageText(reason.isEmpty() ? LoadResourceText(text::OperationFailed) : reason);
            return false;
        }
    }
}

void ZClientRegisterOnlineProject(ZClient& client, CProject& view, bool test)
{
    while (client.ZClientTakeMessage(view.settings.serverGuid, ZCLIENT_MSG_FILE_RESULT)) {
    }
    view.remote.runsOnServer = true;
    view.run.kind.Assign(RunKind::Test, test);
    ZClientStartProjectSurveillance(client, view);
    UpdateDataFileInfo(view);
}

void ReportLoadFailure(const QString& detail)
{
    ServiceMessageText(Format("%s\n%s", text::CannotOpenProject, detail));
}

} // namespace

bool StartRemoteMeasurement(ZClient& client, const RemoteStartRequest& request)
{
    // Orders for batches name him themselves.
    const QString lines = request.code == ZSERV_MSG_START_BATCH
                              ? request.extraText
                              : Format("%s\t%s\t%s\n", request.extraText, GetCurrentUserName(), GetUserId());
    const std::shared_ptr<CProject> project = ProjectWithFiles(request);
    if (project && InitAutoFile(*project) != AutoFileResult::Done)
        return false;
    if (request.view)
        request.view->run.serviceJobs.Set(ServiceJob::KeepSurveillanceOff);
    const bool started = project
                             ? Negotiate(client, request, StartOption::KeepAutoFile, AutoFileLines(*project) + lines)
                             : Negotiate(client, request, {}, lines);
    if (request.view)
        request.view->run.serviceJobs.Clear(ServiceJob::KeepSurveillanceOff);
    if (started && request.view && !request.view->document.closing)
        ZClientRegisterOnlineProject(client, *request.view, request.code == ZSERV_MSG_DA_START_PROJECT);
    if (started)
        TheAuditTrail().LogAction(AuditAction::MeasurementStarted, request.path);
    Connected<EngineViews>().RefreshRunningProjects();
    Connected<ProjectViews>().ScheduleControlBarUpdate(0);
    return started;
}

QUuid LoadIntoServer(ZClient& client, int connection, const QString& path, bool openView)
{
    if (!client.ZClientSendMessage(
            connection, ZSERV_MSG_LOAD_PROJECT,
            {.value = openView ? AnswerAndOpen : AnswerOnly, .text = ToStoredText(path + u'\n' + UserLines())})) {
        ReportLoadFailure(path);
        return {};
    }
    const auto answer =
        AwaitAnswer(client, connection, {}, {ZCLIENT_MSG_LOAD_RESULT, ZCLIENT_MSG_OPEN_PROJECT}, LoadPatienceSeconds);
    if (answer && answer->message == ZCLIENT_MSG_OPEN_PROJECT)
        return answer->payload.projectGuid;
    if (answer)
        ReportLoadFailure(path + u'\n' + FromStoredText(answer->payload.text));
    return {};
}

void ServerLoadQueue::Load(const QStringList& paths)
{
    QStringList wanted;
    for (const QString& path : paths) {
        if (!FileExists(path)) {
            ReportLoadFailure(path);
            break;
        }
        if (FindLoadedProject(path, ProjectMatch::EitherPath)) {
            ServiceMessage(text::InUseOnClient);
            break;
        }
        if (ZClientIsProjectInUseOnServer(m_client, LocalServiceConnection, path, paths.size() > 1) ==
            RemoteProjectUse::Unused)
            wanted += path;
    }
    if (wanted.size() == 1)
        LoadIntoServer(m_client, LocalServiceConnection, wanted.first(), true);
    else if (!wanted.isEmpty())
        m_paths = wanted;
    Connected<ProjectViews>().ScheduleControlBarUpdate(ControlBarDelay);
}

void ServerLoadQueue::SendNextServerLoadRequest()
{
    if (m_paths.isEmpty() || m_sending || GetPerformanceSeconds() < m_nextTime)
        return;
    const QScopedValueRollback sending(m_sending, true);
    m_nextTime = GetPerformanceSeconds() + LoadPauseSeconds;
    LoadIntoServer(m_client, LocalServiceConnection, m_paths.takeFirst(), false);
    if (m_paths.isEmpty())
        Connected<ProjectViews>().ScheduleControlBarUpdate(LoadPauseSeconds);
}
