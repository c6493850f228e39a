#include "features/remote/ui/remote_feature.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/hooks/remote_scripts.h"
#include "engine/project/events/channel_event_edit.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/users/users.h"
#include "features/remote/client/remote_batches.h"
#include "features/remote/client/server_operations.h"
#include "features/remote/consumption_link.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/ui/file_requester.h"
#include "features/remote/ui/zserv_project_dialog.h"
#include "toolkit/printing/printers.h"
#include "workbench/main/command_lock.h"

namespace {

QString ChooseServerFile(ZClient& client, int connection, DialogFileRequester::Purpose purpose)
{
    DialogFileRequester dialog(client, connection, purpose, HasFullAccess());
    return dialog.DoModal() == IdOk ? dialog.resultPath : QString();
}

/// What the interfaces below share.
struct ClientParts {
    ZClient client;
    RemoteBatches batches{client};
    ServerLoadQueue loadQueue{client};
};

class ClientLink final : public RemoteClient {
public:
    ClientLink(ClientParts& parts, std::function<bool()> isServiceRunning)
        : m_parts(parts), m_client(parts.client), m_isServiceRunning(std::move(isServiceRunning))
    {
    }

    bool IsServiceConnectionOpen() override { return !IsServiceMode() && m_isServiceRunning(); }
    bool IsCompanionConnected() override { return IsServiceClient() && m_client.IsConnected(LocalServiceConnection); }
    bool IsServerConnected(int connection) override { return m_client.IsConnected(connection); }
    int ProjectServerConnection() override { return ChosenProjectServer().value_or(NoConnection); }
    std::optional<int> ChosenProjectServer() override { return m_client.projectServer; }
    void SetProjectServerConnection(std::optional<int> connection) override { m_client.projectServer = connection; }

    bool ZClientSendMessage(int connection, ZServMessage message, const RemotePayload& payload) override
    {
        return m_client.ZClientSendMessage(connection, message, payload);
    }

    std::optional<QByteArray> ZClientSendCommand(int connection, ZServCommand command,
                                                 const RemotePayload& payload) override
    {
        const std::optional<QByteArray> reply = m_client.ZClientSendCommand(connection, command, payload);
        return reply && IsAnsweredWithText(command) ? BeforeZero(*reply).toByteArray() : reply;
    }

    std::optional<ServiceAnswer> AskService(ZServMessage message, const RemotePayload& payload, double seconds) override
    {
        return m_client.AskService(message, payload, seconds);
    }

    std::optional<RemotePayload> ZClientTakeMessage(const QUuid& projectGuid, ZClientMessage message) override
    {
        return m_client.ZClientTakeMessage(projectGuid, message);
    }

    RemoteProjectUse ZClientIsProjectInUseOnServer(int connection, const QString& path, bool quiet) override
    {
        return ::ZClientIsProjectInUseOnServer(m_client, connection, path, quiet);
    }

    std::optional<bool> CheckRemoteProjectAccess(int connection, const QUuid& projectGuid, const QString& userName,
                                                 const QString& userId) override
    {
        return ZClientCheckProjectAccess(m_client, connection, projectGuid, userName, userId);
    }

    bool ZClientLoadOnlineProject(int connection, const QUuid& projectGuid) override
    {
        const OnlineLoad load{.only = connection,
                              .guids = {projectGuid},
                              .flags = {OnlineLoadFlag::ListSilently, OnlineLoadFlag::InFront}};
        return !::ZClientLoadOnlineProject(m_client, load).empty();
    }

    bool IsRemoteDigitalOutputSet(int connection, const QString& name) override
    {
        return m_client.IsOutputSet(connection, name);
    }
    void ZClientStartProjectSurveillance(CProject& view) override { ::ZClientStartProjectSurveillance(m_client, view); }
    void ZClientStopProjectSurveillance(CProject& view) override { ::ZClientStopProjectSurveillance(m_client, view); }

    void EnsureRemoteProjectSurveillance(CProject& view) override
    {
        if (view.IsRemoteView() && !view.remote.surveillanceRunning)
            ZClientStartProjectSurveillance(view);
    }

    ServerFile LoadChannelEventFile(CProject& view, const QString& path) override
    {
        const ServerFileResult result = ZClientGetServerFile(m_client, view, SharedFile::ChannelEvents, path, false);
        if (result == ServerFileResult::Missing)
            ClearChannelEvents(view);
        return result == ServerFileResult::Loaded    ? ServerFile::Loaded
               : result == ServerFileResult::Missing ? ServerFile::Missing
                                                     : ServerFile::Failed;
    }

    bool ZClientLogEvent(int connection, const QUuid& projectGuid, const QString& text) override
    {
        const QString line = QString(text).replace(u'\n', u' ');
        return ZClientSendMessage(connection, ZSERV_MSG_LOG_EVENT,
                                  {.projectGuid = projectGuid, .text = ToStoredText(line + u'\n' + UserLines())});
    }

    QString ChooseServerProjectName(int connection) override
    {
        return ChooseServerFile(m_client, connection, DialogFileRequester::Purpose::Save);
    }

    bool ZClientConnectServers(std::optional<int> connection) override
    {
        // A companion asks every second.
        if (connection == LocalServiceConnection)
            return m_client.EnsureConnected(LocalServiceConnection);
        return m_client.ZClientConnectServers(ZClient::Report::Messages, connection);
    }

    void ZClientReconnectServers(bool force) override { m_client.ZClientReconnectServers(force); }
    void ZClientDisconnectServer(int connection) override { m_client.ZClientDisconnectServer(connection, false); }
    void ReplaceServer(int connection) override { m_client.ReplaceServer(connection); }

    void ZClientReconnectService() override
    {
        m_client.ZServOnTimer();
        m_parts.loadQueue.SendNextServerLoadRequest();
    }

    void ZClientDisconnectAll() override
    {
        for (const int connection : m_client.ConnectedServers())
            ZClientDisconnectServer(connection);
    }

    std::vector<RemoteAlarmState> RemoteAlarms() override
    {
        std::vector<RemoteAlarmState> states;
        for (const ServerAlarmList& server : m_client.AlarmLists()) {
            for (const AlarmMessageInfo& alarm : server.records)
                states.push_back({server.connection, alarm.projectGuid, alarm.alarmId, alarm.active,
                                  alarm.ackState != AckState::Unacknowledged});
        }
        return states;
    }

    bool ZClientIsNewRemoteAlarm(const RemoteAlarmState& alarm) override
    {
        int& highest = m_client.highestAlarms.try_emplace({alarm.connection, alarm.projectGuid}, -1).first->second;
        return alarm.alarmId > std::exchange(highest, std::max(highest, alarm.alarmId)) && !alarm.acknowledged;
    }

    void OpenServerProject(int connection, const QUuid& projectGuid, int batchFlags) override
    {
        m_parts.batches.OpenServerProject(connection, projectGuid, batchFlags);
    }

    void OnServerProjectLost(int reopenOn, const QUuid& projectGuid) override
    {
        ::OnServerProjectLost(m_client, projectGuid, reopenOn != NoConnection ? std::optional(reopenOn) : std::nullopt);
    }

    bool ConnectToRemoteBatchSession(int connection) override
    {
        return m_parts.batches.ConnectToRemoteBatchSession(connection);
    }

private:
    ClientParts& m_parts;
    ZClient& m_client;
    const std::function<bool()> m_isServiceRunning;
};

class ClientCommands final : public RemoteCommands {
public:
    explicit ClientCommands(ClientParts& parts) : m_parts(parts), m_client(parts.client) {}

    bool IsMeasuringOnServer(const CProject& view) override { return view.remote.runsOnServer; }
    void NoteStoppedOnServer(CProject& view) override { view.remote.runsOnServer = false; }
    bool HasLocalDataFolder(const CProject& view) override { return !view.files.derivedBasePath.IsEmpty(); }

    bool StartRemoteMeasurement(CProject& view, bool test) override
    {
        const CommandLock lock;
        const ProjectUse use(view);
        return ::StartRemoteMeasurement(m_client, {test ? ZSERV_MSG_DA_START_PROJECT : ZSERV_MSG_START_PROJECT,
                                                   view.remote.serverConnection, view.settings.serverGuid,
                                                   view.remote.serverPath, view.shared_from_this()});
    }

    std::optional<bool> ZClientUnlockProject(CProject& view, ServerLock mode) override
    {
        return Ask(m_client, view.remote.serverConnection, ZSERV_CMD_LOCK_PROJECT_EDIT,
                   {view.settings.serverGuid, static_cast<int>(mode)},
                   [](PayloadReader& reply) { return reply.Int() != 0; });
    }

    bool HasIdleServerProjects(int connection) override
    {
        return std::ranges::any_of(
            RequestRemoteStatus(m_client, connection).value_or(ManagedProjects()),
            [](const ManagedProject& project) { return !project.measuring && !project.batchUnit; });
    }

    void SelectOnlineProject() override
    {
        OnlineLoad load{.choose = [](const ServerProjects& projects) {
            ZServProjectDialog dialog(projects);
            return dialog.DoModal() == IdOk ? dialog.Selection() : std::vector<ZPDSelectInfo>();
        }};
        load.flags.Set(OnlineLoadFlag::InFront);
        load.flags.Assign(OnlineLoadFlag::ListSilently, IsServiceClient());
        ZClientLoadOnlineProject(m_client, load);
    }

    std::vector<std::shared_ptr<CProject>> OpenNamedProjects(int connection, const QStringList& names) override
    {
        return ZClientLoadOnlineProject(
            m_client,
            {.only = connection, .names = names, .flags = {OnlineLoadFlag::ListSilently, OnlineLoadFlag::InFront}});
    }

    void OnLoadProjectIntoServer(int connection) override
    {
        if (connection == LocalServiceConnection)
            return m_parts.loadQueue.Load(SelectProjectFiles(text::SelectProject));
        if (!m_client.ZClientConnectServers(ZClient::Report::Messages, connection))
            return;
        const QString path = ChooseServerFile(m_client, connection, DialogFileRequester::Purpose::Open);
        const CommandLock lock;
        if (!path.isEmpty() &&
            ZClientIsProjectInUseOnServer(m_client, connection, path, false) == RemoteProjectUse::Unused)
            LoadIntoServer(m_client, connection, path, true);
    }

    void ZClientDownloadServerProject(int device, const QString& path, double start, double end) override
    {
        const CommandLock lock;
        ::ZClientDownloadServerProject(m_client, device, path, start, end);
    }

    QList<ServiceDeviceStatus> ZClientGetDeviceStatus() override { return ZClientGetServiceDevices(m_client); }
    bool LoadServiceSession(const QString& file) override { return TellService(ZSERV_MSG_LOAD_BATCH_SESSION, file); }
    bool StartServiceSession(const QString& file) override { return TellService(ZSERV_MSG_START_BATCH_SESSION, file); }

    bool StopServiceSession(const QString& file, const QString& userName, const QString& userId) override
    {
        return TellService(ZSERV_MSG_STOP_BATCH_SESSION, Format("%s\n%s\n%s\n", file, userName, userId));
    }

    void ZClientSendUpdateTime(int seconds) override
    {
        m_client.SendToAll(ZSERV_MSG_SET_UPDATE_INTERVAL, NumberPayload(seconds));
    }

private:
    bool TellService(ZServMessage message, const QString& text)
    {
        return m_client.ZClientSendMessage(LocalServiceConnection, message, {.text = ToStoredText(text)});
    }

    ClientParts& m_parts;
    ZClient& m_client;
};

class ClientManager final : public RemoteManager {
public:
    explicit ClientManager(ZClient& client) : m_client(client) {}

    std::optional<ManagedProjects> ReadRemoteStatus(int server) override
    {
        const std::optional<ManagedProjects> projects = RequestRemoteStatus(m_client, server);
        if (projects && !std::ranges::equal(*projects, std::exchange(m_lastRead[server], *projects), {},
                                            &ManagedProject::guid, &ManagedProject::guid))
            Connected<ProjectViews>().ScheduleControlBarUpdate(ControlBarDelay);
        return projects;
    }

    bool StartProject(int server, const ManagedProject& project) override
    {
        return Start(server, project.guid, project.path);
    }

    bool PauseProject(int server, const ManagedProject& project, bool pause) override
    {
        return m_client.ZClientSendMessage(
            server, ZSERV_MSG_PAUSE_PROJECT,
            {.projectGuid = project.guid, .value = pause, .text = ToStoredText(UserLines())});
    }

    QStringList SelectRemoteFiles(int server) override
    {
        const QString path = ChooseServerFile(m_client, server, DialogFileRequester::Purpose::Open);
        return path.isEmpty() ? QStringList() : QStringList{path};
    }

    bool LoadAndStartProject(int server, const QString& path) override
    {
        const CommandLock lock;
        const QUuid guid = LoadIntoServer(m_client, server, path, false);
        return !guid.isNull() && Start(server, guid, path);
    }

private:
    bool Start(int server, const QUuid& guid, const QString& path)
    {
        const CommandLock lock;
        return StartRemoteMeasurement(
            m_client, {ZSERV_MSG_START_PROJECT, server, guid, path, FindRemoteOnlineProject(guid, server)});
    }

    ZClient& m_client;
    std::map<int, ManagedProjects> m_lastRead;
};

class ClientAlarms final : public ServerAlarms {
public:
    explicit ClientAlarms(ZClient& client) : m_client(client) {}

    std::uint64_t Version() override { return m_client.AlarmVersion(); }
    std::vector<ServerAlarmList> Lists() override { return m_client.AlarmLists(); }
    std::vector<std::shared_ptr<CProject>> RemoteViews() override { return RemoteViewsOf(); }
    void ZClientRemoveAckAlarms() override { m_client.SendToAll(ZSERV_MSG_REMOVE_INACTIVE_ALARMS); }

    QStringList ZClientGetAckComments(int connection, const QUuid& projectGuid) override
    {
        QStringList comments =
            Ask(m_client, connection, ZSERV_CMD_GET_PROJECT_TEXTS, {projectGuid}, [](PayloadReader& reply) {
                return reply.Lines();
            }).value_or(QStringList());
        comments.removeAll(QString());
        return comments;
    }

    bool ZClientAckAlarm(const std::vector<ServerAlarmId>& alarms, const QString& comment) override
    {
        return ::ZClientAckAlarm(m_client, alarms, comment);
    }

private:
    ZClient& m_client;
};

class ServerEventHome final : public ChannelEventHome {
public:
    explicit ServerEventHome(ZClient& client) : m_client(client) {}

    Reservation Fetch(CProject& view) override
    {
        switch (ZClientGetServerFile(m_client, view, SharedFile::ChannelEvents, GetChannelEventFileName(view), true)) {
        case ServerFileResult::Failed:
            return Reservation::Failed;
        case ServerFileResult::InUse:
            return Reservation::InUse;
        default:
            return Reservation::Granted;
        }
    }

    bool Store(CProject& view) override
    {
        return ZClientPutServerFile(m_client, view, SharedFile::ChannelEvents, GetChannelEventFileName(view));
    }

    void Release(CProject& view) override { ZClientReleaseServerFile(m_client, view, SharedFile::ChannelEvents); }

private:
    ZClient& m_client;
};

class ScriptMessages final : public RemoteScripts {
public:
    ScriptMessages(ZServModule& server, ZClient& client) : m_server(server), m_client(client) {}

    std::optional<RemotePayload> ZServTakeMessage(ZServMessage message) override
    {
        return m_server.inbox.ZServTakeMessageInfo({}, static_cast<int>(message));
    }

    int TakeScriptRequestConnection() override { return m_client.scriptConnection.exchange(NoConnection); }

private:
    ZServModule& m_server;
    ZClient& m_client;
};

QStringList ListPrinters()
{
    CEnumPrinters printers;
    printers.Refresh(true);
    QStringList names;
    for (int index = 0; index < printers.GetPrinterCount(); ++index)
        names += printers.GetPrinterName(index);
    return names;
}

struct RemoteLink {
    explicit RemoteLink(ServiceContact service)
        : server({ListPrinters, [](const QString& name) { ThePrinters().SetDefaultPrinter(name); }},
                 std::move(service.publishPort)),
          link(parts, std::move(service.isRunning))
    {
        parts.client.servicePort = std::move(service.readPort);
    }

    ZServModule server;
    ClientParts parts;
    ClientLink link;
    ClientCommands commands{parts};
    ClientManager manager{parts.client};
    ClientAlarms alarms{parts.client};
    ServerEventHome eventHome{parts.client};
    ConsumptionLink consumption{parts.client};
    ScriptMessages scripts{server, parts.client};

    Connection<RemoteServer> serverConnection{server};
    Connection<RemoteClient> linkConnection{link};
    Connection<RemoteCommands> commandsConnection{commands};
    Connection<RemoteManager> managerConnection{manager};
    Connection<ServerAlarms> alarmsConnection{alarms};
    Connection<ChannelEventHome> eventHomeConnection{eventHome};
    Connection<RemoteScripts> scriptsConnection{scripts};
    Connection<RemoteConsumption> consumptionConnection{consumption};
    Connection<BatchRemoteLink> batchConnection{parts.batches};
};

} // namespace

std::shared_ptr<void> RegisterRemoteLink(ServiceContact service)
{
    return std::make_shared<RemoteLink>(std::move(service));
}
