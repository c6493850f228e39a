#pragma once

#include "engine/hooks/remote_server.h"
#include "features/remote/message_inbox.h"
#include "features/remote/server/alarm_work.h"
#include "features/remote/server/zserv_connection_info.h"

#include <QObject>

#include <condition_variable>
#include <functional>
#include <map>
#include <thread>

namespace platform {
class TcpListener;
class TcpSocket;
} // namespace platform

/// What the server needs of the layers that have windows. GUI thread.
struct ServerPrinters {
    std::function<QStringList()> list = [] { return QStringList(); };
    std::function<void(const QString& name)> select = [](const QString&) {};
};

/// The remote server: it listens, keeps a thread for each client, and is how the rest of the program reaches them.
/// Made on the GUI thread.
class ZServModule final : public RemoteServer {
public:
    /// `publishPort` is told at which port the server listens for this computer itself, 0 for none.
    explicit ZServModule(
        ServerPrinters printerAccess = {}, std::function<void(int)> publishPort = [](int) {})
        : printers(std::move(printerAccess)), m_publishPort(std::move(publishPort))
    {
    }
    ~ZServModule() override { StopListener(); }

    int ZServFindClient(RemoteRequester requester) override;
    bool IsCompanion(RemoteRequester requester) override;
    std::shared_ptr<ClientsProject> ProjectOf(RemoteRequester requester, const QUuid& project) override;
    bool ZServSendToClient(int client, ZClientMessage message, const RemotePayload& payload = {}) override;
    void ZServSendMessage(ZClientMessage message, const RemotePayload& payload = {}) override;
    void ZServNotifyProjectClients(const CProject& project, ZClientMessage message, const RemotePayload& payload = {},
                                   int excludedClient = NoClient) override;
    void ZServNotifyConfigChanged(const CProject& project, int excludedClient = NoClient) override;
    void ZServNotifyProjectClosed(const CProject& project, int excludedClient = NoClient) override;
    void StopOnline(const QUuid& projectGuid) override;

    void MarkNewData(const CProject& project) override;
    void MarkAlarmListChanged() override;
    void MarkOutputsChanged() override;
    void SendAlarmSettingChanges(CProject& project) override;

    void SuspendClientThreads() override;
    void ResumeClientThreads() override;

    void StartListener() override;
    void StopListener() override;
    /// Once told, it takes no more clients: they would come back at once, and not once the program is there again.
    void ZServSendShutdownMessage(double seconds) override;
    void ZServApplyRemoteAcknowledgements() override { alarmWork.RunNext(); }

    // For the clients' threads.
    /// Runs work that reads the projects, unless the threads are suspended.
    void UnlessSuspended(const std::function<void()>& work);
    /// Runs work on the GUI thread and waits for it. False when the client is closed first, or that thread waits for
    /// the clients to go; the work may then still run, and must own what it uses.
    bool RunOnGuiThread(std::function<void()> work, const ZServConnectionInfo& client);

    const ServerPrinters printers;
    AlarmWork alarmWork;
    MessageInbox inbox;
    TimeValue resourceCostLock = 0; ///< when a client reserved that file; GUI thread

private:
    using Client = std::shared_ptr<ZServConnectionInfo>;

    /// The port, or 0 when it is taken.
    int ListenAt(const QString& address, int port);
    /// Whoever gets in can have scripts run, and so do all that the program's own user may. The listeners' threads.
    bool IsFromAdmittedUser(const platform::TcpSocket& socket);
    void ZServListenThread(platform::TcpListener& listener, const std::stop_token& stop);
    void RemoveClient(const Client& client);
    void NoteChannelTexts(const RemotePayload& sent);
    template <class Visit>
    void ForEachClient(Visit visit);
    std::size_t ClientCount();

    std::mutex m_clientLock;
    std::map<int, Client> m_clients;
    int m_nextClientId = 0;
    std::atomic<bool> m_shuttingDown = false;
    std::atomic<bool> m_awaitingClients = false; ///< the GUI thread does nothing for them any more

    std::mutex m_gateLock;
    std::condition_variable m_gateIdle;
    int m_suspendCount = 0;
    int m_busyThreads = 0;

    /// By project, the clients that were told to close it and are to open it again. GUI thread.
    std::map<QUuid, std::vector<int>> m_reopening;
    QObject m_guiContext;
    const std::function<void(int)> m_publishPort;
    QStringList m_localUsers; ///< whom the key file admits beside the program's own; fixed while it listens
    std::mutex m_refusedLock;
    QStringList m_refusedUsers; ///< those that the message log tells of already
    std::vector<std::jthread> m_listeners;
};
