#include "features/remote/client/client_requests.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/time/clock.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/script_host.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/remote/texts.h"
#include "platform/stop_signal.h"

#include <ranges>

namespace {

constexpr int WaitStepMilliseconds = 20;

ManagedProject ReadManagedProject(PayloadReader& reader)
{
    ManagedProject project;
    project.path = reader.Line();
    project.guid = ParseGuid(reader.Line());
    int columns = 0;
    std::uint32_t state = 0;
    int resumeStart = 0;
    bool mayStart = false;
    bool mayOpen = false;
    ProjectOrigin origin{};
    reader.Numbers(columns, state, resumeStart, mayStart, project.mayPause, project.mayStop, mayOpen,
                   project.mayConfigure, project.batchUnit, project.mayView, origin);
    project.mayConfigure &= mayOpen;
    project.measuring = Flags<RunState>::FromRaw(state).Has(RunState::Measuring);
    project.polling = Flags<RunState>::FromRaw(state).Has(RunState::Polling);
    project.startable = !project.measuring && origin == ProjectOrigin::Local;
    for (columns = reader.CheckedCount(columns); columns > 0; --columns)
        project.status += reader.Line();
    return project;
}

ServiceDeviceStatus ReadDeviceStatus(PayloadReader& reader)
{
    int other = 0;
    ServiceDeviceStatus device;
    reader.Numbers(other, other, other, other, other, other, device.status, device.suspendMode, device.lastStatus,
                   device.downloading, device.gapCount, device.downloadProgress);
    CheckedIndex(device.suspendMode, static_cast<int>(SuspendMode::Skipped) + 1);
    reader.RawLine();
    reader.RawLine();
    return device;
}

ServerFolderEntry ReadFolderEntry(QByteArrayView line, bool isFile)
{
    if (!isFile)
        return {FromStoredText(line)};
    // The name itself may hold the separator.
    const QString text = FromStoredText(line);
    if (text.count(u';') < 2)
        return {text};
    const TimeValue modified = LeadingDouble(text.section(u';', -2, -2));
    return {text.section(u';', 0, -3), true, IsPeerTime(modified) ? modified : 0, text.section(u';', -1).toLongLong()};
}

} // namespace

std::optional<int> AskNumber(ZClient& client, int connection, ZServCommand command, const RemotePayload& request)
{
    return Ask(client, connection, command, request, [](PayloadReader& reply) { return reply.Get<std::int32_t>(); });
}

QString UserLines()
{
    return Format("%s\n%s\n", GetCurrentUserName(), GetUserId());
}

bool SendToServerOf(ZClient& client, const CProject& view, ZServMessage message, RemotePayload request)
{
    request.projectGuid = view.settings.serverGuid;
    return client.ZClientSendMessage(view.remote.serverConnection, message, request);
}

std::optional<bool> SharesUserAdministration(ZClient& client, int connection, bool needsLogin)
{
    return Ask(client, connection, ZSERV_CMD_GET_USER_ADMINISTRATION, {}, [=](PayloadReader& reply) {
        const bool insists = reply.Get<std::uint8_t>() != 0;
        ByteReader guid(reply.Bytes(sizeof(QUuid)));
        const auto users = Users();
        return !insists || ((users->IsActive() || !needsLogin) && GetGuid(guid) == users->settings.administrationGuid);
    });
}

std::optional<bool> ZClientCheckProjectAccess(ZClient& client, int connection, const QUuid& projectGuid,
                                              const QString& userName, const QString& userId)
{
    const std::optional<QStringList> groups = GetLDAPUserGroups(userName);
    if (IsAdministrator(userName) ||
        (groups && GetProjectAccessLevel(userName) == SecurityLevel::SECURITY_ALL_PROJECTS))
        return true;
    QString text = userName + u'\n' + userId + (groups ? "\n" : "");
    for (const QString& group : groups.value_or(QStringList()))
        text += group + FieldMark;
    const auto answer = AskNumber(client, connection, ZSERV_CMD_CHECK_PROJECT_ACCESS,
                                  {.projectGuid = projectGuid, .text = ToStoredText(text)});
    return answer ? std::optional(*answer != 0) : std::nullopt;
}

RemoteProjectUse ZClientIsProjectInUseOnServer(ZClient& client, int connection, const QString& path, bool quiet)
{
    int use = 0;
    for (const int server : connection == NoConnection ? client.ConnectedServers() : std::vector{connection})
        use = std::max(
            use, AskNumber(client, server, ZSERV_CMD_IS_PROJECT_LOADED, {.text = ToStoredText(path)}).value_or(0));
    if (use != 0 && !quiet)
        ServiceMessage(text::InUseOnServer);
    return std::min(static_cast<RemoteProjectUse>(use), RemoteProjectUse::Measuring);
}

std::optional<ManagedProjects> RequestRemoteStatus(ZClient& client, int connection)
{
    if (!client.EnsureConnected(connection))
        return std::nullopt;
    const RemotePayload request{.value = connection == LocalServiceConnection,
                                .text = ToStoredText(GetCurrentUserName() + u'\n')};
    return Ask(client, connection, ZSERV_CMD_GET_DA_PROJECTS, request, [](PayloadReader& reply) {
        RequireOfPeer(reply.Line() == u"DAM:");
        reply.Int();
        ManagedProjects projects;
        QStringList paths;
        while (!reply.AtTextEnd() && reply.Rest().front() != '\n' && reply.Rest().front() != FieldMark)
            paths += projects.emplace_back(ReadManagedProject(reply)).path;
        for (ManagedProject& project : projects)
            project.name = NameAmong(paths, project.path);
        return projects;
    });
}

QList<ServiceDeviceStatus> ZClientGetServiceDevices(ZClient& client)
{
    const auto read = [](PayloadReader& reply) {
        RequireOfPeer(reply.Line() == u"DEVICES:");
        QList<ServiceDeviceStatus> devices;
        for (int count = std::min(reply.Int(), MaxDevices); count > 0 && !reply.AtTextEnd(); --count)
            devices += ReadDeviceStatus(reply);
        return devices;
    };
    if (!client.EnsureConnected(LocalServiceConnection))
        return {};
    return Ask(client, LocalServiceConnection, ZSERV_CMD_GET_DEVICES, {.value = 1, .extra = AllDevices}, read)
        .value_or(QList<ServiceDeviceStatus>());
}

bool ZClientAckAlarm(ZClient& client, const std::vector<ServerAlarmId>& alarms, const QString& comment)
{
    constexpr qsizetype MostAlarmsPerMessage = 5000;
    std::map<int, QStringList> entriesByServer;
    for (const ServerAlarmId& alarm : alarms | std::views::reverse)
        entriesByServer[alarm.connection] +=
            Format("%s\n%d,%d,%u,0\n", FormatGuid(alarm.projectGuid), alarm.channelNumber, alarm.level, alarm.alarmId);
    bool delivered = true;
    for (const auto& [connection, entries] : entriesByServer) {
        for (qsizetype first = 0; first < entries.size(); first += MostAlarmsPerMessage) {
            const QStringList part = entries.mid(first, MostAlarmsPerMessage);
            delivered &=
                client.ZClientSendMessage(connection, ZSERV_MSG_ACK_ALARM,
                                          {.text = FormatStored("%d,0,0\n%s%s\n%s\n%s", static_cast<int>(part.size()),
                                                                UserLines(), QString(comment).replace(u'\n', u' '),
                                                                GetLocalHostName(), part.join(QString()))});
        }
    }
    return delivered;
}

void ZClientStartProjectSurveillance(ZClient& client, CProject& view)
{
    view.remote.surveillanceRunning = true;
    if (view.remote.runsOnServer) {
        view.run.jobs.Clear(ProjectJob::MeasurementEnded);
        view.run.condition.Clear(ProjectState::MeasurementEnded);
        view.run.jobs.Set(ProjectJob::RefreshTitles);
    }
    client.Tell(view.remote.serverConnection, ZSERV_MSG_START_SURVEILLANCE, {view.settings.serverGuid});
}

void ZClientStopProjectSurveillance(ZClient& client, CProject& view)
{
    const bool watched = !view.run.condition.Has(ProjectState::MeasurementEnded);
    if (view.document.closing)
        client.closedViews[{view.remote.serverConnection, view.settings.serverGuid}] = ChannelIds(view);
    if (watched)
        Connected<PluginHooks>().ClientMonitoringStopped(view);
    // An open view stays among the watchers, so that it learns when its project is changed or closed.
    if (watched || view.document.closing)
        client.Tell(view.remote.serverConnection, ZSERV_MSG_STOP_SURVEILLANCE, {view.settings.serverGuid});
    view.remote.surveillanceRunning = view.remote.scriptsAllowed = false;
}

ServerFileResult ZClientGetServerFile(ZClient& client, const CProject& view, SharedFile file, const QString& path,
                                      bool reserve)
{
    const int connection = view.remote.serverConnection;
    const RemotePayload request{view.settings.serverGuid, reserve, static_cast<int>(file)};
    const int state = AskNumber(client, connection, ZSERV_CMD_LOCK_FILE, request).value_or(SharedFileUnknown);
    if (state < SharedFileLeastSize)
        return state == SharedFileInUse     ? ServerFileResult::InUse
               : state == SharedFileMissing ? ServerFileResult::Missing
                                            : ServerFileResult::Failed;
    // Beside a local copy of the project it may be the server's file itself.
    const QByteArray content =
        client.ZClientSendCommand(connection, ZSERV_CMD_GET_FILE, request).value_or(QByteArray());
    if (!content.isEmpty() && (ReadFileToBuffer(path) == content || WriteWholeFile(path, content)))
        return ServerFileResult::Loaded;
    if (reserve)
        ZClientReleaseServerFile(client, view, file);
    return ServerFileResult::Failed;
}

bool ZClientPutServerFile(ZClient& client, const CProject& view, SharedFile file, const QString& path)
{
    const std::optional<QByteArray> content = FileExists(path) ? ReadWholeFile(path) : QByteArray();
    return content && SendToServerOf(client, view, ZSERV_MSG_PUT_FILE,
                                     {.extra = static_cast<int>(file), .text = *content, .binary = true});
}

void ZClientReleaseServerFile(ZClient& client, const CProject& view, SharedFile file)
{
    SendToServerOf(client, view, ZSERV_MSG_RELEASE_FILE, {.extra = static_cast<int>(file)});
}

std::optional<ServerFolder> ListServerFolder(ZClient& client, int connection, const QString& folder, bool absolute)
{
    const RemotePayload request{.value = absolute, .text = WireText(folder), .binary = true};
    return Ask(client, connection, ZSERV_CMD_LIST_DIRECTORY, request, [](PayloadReader& reply) {
        const QString head = reply.Line();
        if (head == u"DIRNONE")
            return ServerFolder();
        RequireOfPeer(head == u"DIRCONTENT");
        ServerFolder listing{true};
        for (const bool files : {false, true}) {
            for (int count = LeadingInt(reply.RawLine()); count > 0; --count) {
                const QByteArrayView line = reply.RawLine();
                if (line.isEmpty())
                    break;
                listing.entries.push_back(ReadFolderEntry(line, files));
            }
        }
        return listing;
    });
}

std::optional<ServerAnswer> AwaitAnswer(ZClient& client, int connection, const QUuid& projectGuid,
                                        std::initializer_list<ZClientMessage> answers, double seconds,
                                        const std::function<bool()>& isWanted)
{
    for (double start = GetPerformanceSeconds(); GetPerformanceSeconds() - start < seconds;) {
        for (const ZClientMessage message : answers) {
            if (const std::optional<RemotePayload> answer = client.ZClientTakeMessage(projectGuid, message))
                return ServerAnswer{message, *answer};
        }
        if (platform::IsStopRequested() || !client.IsConnected(connection) || (isWanted && !isWanted()))
            break;
        SleepMilliseconds(WaitStepMilliseconds);
        PumpOneMessage();
        if (Connected<ScriptHost>().TakeReplyWaitRestart())
            start = GetPerformanceSeconds();
    }
    return std::nullopt;
}
