#include "features/remote/server/zserv_module.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/strings/stored_text.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_keys.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/remote/server/connection_thread.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/texts.h"
#include "features/remote/wire/remote_records.h"
#include "platform/io/local_peer.h"

#include <future>
#include <list>

namespace {

using namespace std::chrono_literals;

constexpr int ServerTraceCategory = 1300;
constexpr std::size_t MostClients = 100;
const QString Loopback = QStringLiteral("127.0.0.1");
constexpr int AnyFreePort = 0;
constexpr auto StopPoll = 20ms;
/// The threads of clients that have gone are dropped then at the latest.
constexpr auto LongestAccept = 10s;

QByteArray MessageFrame(ZClientMessage message, const RemotePayload& payload)
{
    return EncodeFrame({.code = static_cast<std::uint32_t>(message),
                        .guid = payload.projectGuid,
                        .p5 = payload.value,
                        .p6 = payload.extra},
                       WirePayload(payload));
}

std::vector<int> WatchersOf(const CProject& project, int excludedClient)
{
    std::vector<int> clients;
    const std::scoped_lock lock(project.remote.lock);
    for (const ProjectConnectInfo& watcher : project.remote.connections) {
        if (watcher.clientId != excludedClient)
            clients.push_back(watcher.clientId);
    }
    return clients;
}

/// The watchers are no part of what a project's constness protects; they have their own lock.
template <class Change>
void ChangeWatchers(const CProject& project, Change change)
{
    const std::scoped_lock lock(project.remote.lock);
    for (ProjectConnectInfo& watcher : const_cast<CProject&>(project).remote.connections)
        change(watcher);
}

} // namespace

template <class Visit>
void ZServModule::ForEachClient(Visit visit)
{
    const std::scoped_lock lock(m_clientLock);
    for (const auto& [id, client] : m_clients)
        visit(*client);
}

std::size_t ZServModule::ClientCount()
{
    const std::scoped_lock lock(m_clientLock);
    return m_clients.size();
}

int ZServModule::ZServFindClient(RemoteRequester requester)
{
    int found = NoClient;
    ForEachClient(
        [&](const ZServConnectionInfo& client) { found = client.Requester() == requester ? client.id : found; });
    return found;
}

bool ZServModule::IsCompanion(RemoteRequester requester)
{
    bool found = false;
    ForEachClient([&](const ZServConnectionInfo& client) {
        found |= client.serviceCompanion && client.Requester() == requester;
    });
    return found;
}

std::shared_ptr<ClientsProject> ZServModule::ProjectOf(RemoteRequester requester, const QUuid& project)
{
    std::shared_ptr<ClientsProject> found;
    ForEachClient([&](ZServConnectionInfo& client) {
        if (client.Requester() != requester)
            return;
        std::shared_ptr<ClientsProject>& known = client.projects[project];
        if (!known)
            known = std::make_shared<ClientsProject>();
        found = known;
    });
    return found;
}

bool ZServModule::ZServSendToClient(int client, ZClientMessage message, const RemotePayload& payload)
{
    const QByteArray frame = MessageFrame(message, payload);
    const std::scoped_lock lock(m_clientLock);
    const auto found = m_clients.find(client);
    return found != m_clients.end() && found->second->Queue(frame);
}

void ZServModule::ZServSendMessage(ZClientMessage message, const RemotePayload& payload)
{
    const QByteArray frame = MessageFrame(message, payload);
    ForEachClient([&](ZServConnectionInfo& client) {
        if (message != ZCLIENT_MSG_SERVICE_CHANGED || client.serviceCompanion)
            client.Queue(frame);
    });
}

void ZServModule::ZServNotifyProjectClients(const CProject& project, ZClientMessage message,
                                            const RemotePayload& payload, int excludedClient)
{
    RemotePayload addressed = payload;
    addressed.projectGuid = project.settings.guid;
    for (const int client : WatchersOf(project, excludedClient))
        ZServSendToClient(client, message, addressed);
    if (message == ZCLIENT_MSG_CHANNEL_TEXTS)
        PostToGuiThread(m_guiContext, [this, addressed] { NoteChannelTexts(addressed); });
}

/// GUI thread.
void ZServModule::NoteChannelTexts(const RemotePayload& sent)
{
    ForEachClient([&sent](const ZServConnectionInfo& client) {
        if (const auto known = client.projects.find(sent.projectGuid); known != client.projects.end())
            known->second->channelTexts = sent.text;
    });
}

void ZServModule::ZServNotifyConfigChanged(const CProject& project, int excludedClient)
{
    m_reopening[project.settings.guid] = WatchersOf(project, excludedClient);
    ChangeWatchers(project, [=](ProjectConnectInfo& watcher) {
        if (watcher.clientId != excludedClient)
            watcher.stopRequest = TransferStop::Requested;
    });
    for (const auto message : {ZCLIENT_MSG_SAVE_LAYOUT, ZCLIENT_MSG_CONFIG_CHANGED, ZCLIENT_MSG_CLOSE_PROJECT})
        ZServNotifyProjectClients(project, message, {}, excludedClient);
}

void ZServModule::ZServNotifyProjectClosed(const CProject& project, int excludedClient)
{
    const auto told = m_reopening.extract(project.settings.guid);
    const int unit = project.batch.linked ? project.batch.unitIndex : -1;
    for (const int client : told ? told.mapped() : WatchersOf(project, excludedClient))
        ZServSendToClient(client, ZCLIENT_MSG_OPEN_PROJECT, {.projectGuid = project.settings.guid, .value = unit});
}

void ZServModule::StopOnline(const QUuid& projectGuid)
{
    if (const std::shared_ptr<CProject> project = ZServFindProject(projectGuid))
        ChangeWatchers(*project, [](ProjectConnectInfo& watcher) { watcher.stopRequest = TransferStop::Requested; });
}

void ZServModule::MarkNewData(const CProject& project)
{
    ChangeWatchers(project, [](ProjectConnectInfo& watcher) { watcher.dataPending = true; });
}

void ZServModule::MarkAlarmListChanged()
{
    ForEachClient([](ZServConnectionInfo& client) { client.alarmListChanged = true; });
}

void ZServModule::MarkOutputsChanged()
{
    ForEachClient([](ZServConnectionInfo& client) { client.outputsChanged = true; });
}

void ZServModule::SendAlarmSettingChanges(CProject& project)
{
    std::unique_lock lock(AlarmChangeLock());
    const std::vector<ChangedAlarmLevel> changes = std::exchange(project.alarms.changedLevels, {});
    lock.unlock();

    std::map<std::pair<int, int>, QByteArray> entries;
    for (const auto& [number, level] : changes) {
        if (const Channel* channel = project.channels.Find(number))
            entries[{number, level}] = ToStoredText(FormatAlarmSettingChange(*channel, level));
    }
    if (entries.empty())
        return;
    QByteArray text;
    for (const auto& [place, entry] : entries)
        text += entry;
    ZServNotifyProjectClients(project, ZCLIENT_MSG_ALARM_LEVEL, {.text = text});
    ForEachClient([&](const ZServConnectionInfo& client) {
        const auto known = client.projects.find(project.settings.guid);
        for (auto entry = entries.begin(); known != client.projects.end() && entry != entries.end(); ++entry)
            known->second->levels.insert_or_assign(entry->first, entry->second);
    });
}

void ZServModule::SuspendClientThreads()
{
    TraceCategory(ServerTraceCategory, "ZSERV SuspendThreads");
    std::unique_lock lock(m_gateLock);
    ++m_suspendCount;
    m_gateIdle.wait(lock, [this] { return m_busyThreads == 0; });
}

void ZServModule::ResumeClientThreads()
{
    TraceCategory(ServerTraceCategory, "ZSERV ResumeThreads");
    const std::scoped_lock lock(m_gateLock);
    m_suspendCount = std::max(m_suspendCount - 1, 0);
}

void ZServModule::UnlessSuspended(const std::function<void()>& work)
{
    std::unique_lock lock(m_gateLock);
    if (m_suspendCount > 0)
        return;
    ++m_busyThreads;
    lock.unlock();
    Guarded("ZServThread", work);
    lock.lock();
    --m_busyThreads;
    m_gateIdle.notify_all();
}

bool ZServModule::RunOnGuiThread(std::function<void()> work, const ZServConnectionInfo& client)
{
    const auto task = std::make_shared<std::packaged_task<void()>>(std::move(work));
    const std::future<void> done = task->get_future();
    // Once the waiter has gone, work that has not begun is dropped.
    const auto run = [waiting = std::weak_ptr(task)] {
        if (const auto wanted = waiting.lock())
            (*wanted)();
    };
    PostToGuiThread(m_guiContext, run);
    while (done.wait_for(StopPoll) != std::future_status::ready) {
        if (client.closing || m_awaitingClients)
            return false;
    }
    return true;
}

void ZServModule::StartListener()
{
    // A client leaves the port free: it may be the near end of a tunnel to its server.
    if (!m_listeners.empty() || !IsDataAcquisitionServer())
        return;
    m_shuttingDown = m_awaitingClients = false;
    m_localUsers = ReadLocalUsers(ReadFileToBuffer(Startup()->keyFile));
    const QString address = Startup()->listenAddress;
    const int port = Settings()->remote.port;
    int localPort = ListenAt(address, port);
    // That is where the service's desktop and tunnels look for it.
    if (address != u"0.0.0.0" && address != Loopback)
        localPort = ListenAt(Loopback, port);
    // Another user's service may have the port. The desktop of this one finds it at any.
    if (localPort == 0 && IsServiceMode())
        localPort = ListenAt(Loopback, AnyFreePort);
    m_publishPort(localPort);
}

int ZServModule::ListenAt(const QString& address, int port)
{
    platform::TcpListener listener;
    if (!listener.Listen(address, port)) {
        TraceCategory(ServerTraceCategory, "ZSERV server bind error!");
        AddDeviceMessage(MessageKind::RemoteServerPortError);
        return 0;
    }
    TraceCategory(ServerTraceCategory, "ZSERV server running!");
    const int taken = listener.Port();
    m_listeners.emplace_back([this, listener = std::move(listener)](const std::stop_token& stop) mutable {
        Guarded("ZServListenThread", [&] { ZServListenThread(listener, stop); });
    });
    return taken;
}

void ZServModule::StopListener()
{
    for (std::jthread& listener : m_listeners)
        listener.request_stop();
    m_listeners.clear();
}

void ZServModule::ZServListenThread(platform::TcpListener& listener, const std::stop_token& stop)
{
    std::list<std::future<void>> threads;
    const auto closeAll = qScopeGuard([this] { ForEachClient([](auto& client) { client.closing = true; }); });
    const std::stop_callback interrupt(stop, [&listener] { listener.Interrupt(); });
    while (!stop.stop_requested()) {
        std::optional<platform::TcpSocket> socket = listener.Accept(LongestAccept);
        threads.remove_if([](const auto& thread) { return thread.wait_for(0s) == std::future_status::ready; });
        // Without a free descriptor the call fails at once.
        if (!socket)
            std::this_thread::sleep_for(1ms);
        if (!socket || m_shuttingDown || threads.size() >= MostClients || !IsFromAdmittedUser(*socket))
            continue;
        std::unique_lock lock(m_clientLock);
        const QString address = socket->PeerAddress();
        const Client client = m_clients[m_nextClientId] =
            std::make_shared<ZServConnectionInfo>(m_nextClientId, address.startsWith(u"127."), address);
        ++m_nextClientId;
        lock.unlock();
        threads.push_back(std::async(std::launch::async, [this, client, socket = std::move(*socket)]() mutable {
            Guarded("ZServConnectionThread", [&] { ZServConnectionThread(*this, client, std::move(socket)); });
            RemoveClient(client);
        }));
    }
}

bool ZServModule::IsFromAdmittedUser(const platform::TcpSocket& socket)
{
    const std::optional<platform::LocalPeer> peer = platform::FindLocalPeer(socket);
    if (!peer || peer->isOwnUser || m_localUsers.contains(peer->user))
        return true;
    const std::scoped_lock lock(m_refusedLock);
    if (!peer->user.isEmpty() && !m_refusedUsers.contains(peer->user)) {
        m_refusedUsers += peer->user;
        AddDeviceMessage(MessageKind::SystemInformation,
                         Format("A connection of this computer's user %s was refused. The start-up key #LOCALUSERS: "
                                "can admit him.",
                                peer->user));
    }
    return false;
}

void ZServModule::RemoveClient(const Client& client)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments())
        RemoveWatcher(*project, client->id);
    ReturnDevices(*client);
    const std::scoped_lock lock(m_clientLock);
    m_clients.erase(client->id);
}

void ZServModule::ZServSendShutdownMessage(double seconds)
{
    if (!m_shuttingDown.exchange(true))
        ZServSendMessage(ZCLIENT_MSG_SHUTDOWN);
    if (seconds <= 0 || ClientCount() == 0)
        return;
    const MessageWindow window(text::ZelkMessage, text::DisconnectingClients);
    m_awaitingClients = true;
    const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
    while (ClientCount() > 0 && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(StopPoll);
    StopListener();
}
