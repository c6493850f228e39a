#pragma once

#include "common/numbers/bit_buffer.h"
#include "engine/hooks/remote_client.h"
#include "features/alarms/online/server_alarms.h"
#include "features/remote/client/server_link.h"
#include "features/remote/message_inbox.h"

#include <array>
#include <map>
#include <set>

inline constexpr int ConnectionCount = LocalServiceConnection + 1;

/// A server that was lost, and perhaps a project of it whose view is to open again.
struct ZServReconnectionInfo {
    int connection = NoConnection;
    QUuid serverProjectGuid = {};
    double nextTry = 0; ///< on the steady clock
    int triesLeft = 0;  ///< of opening the view, once the server is back
};

/// Replies, or that there was none, by connection and request.
using ServerAnswers = std::map<std::pair<int, QByteArray>, std::optional<RemoteFrame>>;

/// The remote client's connections to the servers, and what it has received over them. Any thread, where nothing else
/// is said.
class ZClient {
public:
    enum class Report {
        Messages,
        Silent,
    };

    ~ZClient()
    {
        m_closing = true;
        CloseLinks();
    }

    static bool IsEnabled(int connection);
    static QString AddressOf(int connection);
    bool IsConnected(int connection) const;
    std::vector<int> ConnectedServers() const;

    // Connecting. GUI thread.
    /// True when that server, or without one any, is connected afterwards.
    bool ZClientConnectServers(Report report, std::optional<int> only = std::nullopt);
    /// For what asks every second: a server that does not answer is tried again only after a while.
    bool EnsureConnected(int connection);
    void ZClientReconnectServers(bool force);
    /// With `lost` it is connected again by itself, and its views reopen.
    void ZClientDisconnectServer(int connection, bool lost);
    /// The list of servers has another one there now, which is connected in the background, or none.
    void ReplaceServer(int connection);
    /// Unless that is cancelled before, such as by opening the view.
    void ReopenLater(int connection, const QUuid& serverProjectGuid);
    /// False when none was to come.
    bool CancelReopening(int connection, const QUuid& serverProjectGuid);
    /// Whether it is news to the user that the server has another user administration.
    bool NoteOtherUsers(int connection);
    /// For the main tick: applies what has come, notices lost servers and brings them back.
    void ZServOnTimer();

    // Requests
    /// The reply of a request that succeeded. One that changes nothing is tried twice.
    std::optional<RemoteFrame> ZClientTransact(int connection, int code, const RemotePayload& request = {});
    bool ZClientSendMessage(int connection, ZServMessage message, const RemotePayload& request = {});
    std::optional<QByteArray> ZClientSendCommand(int connection, ZServCommand command,
                                                 const RemotePayload& request = {});
    void SendToAll(ZServMessage message, const RemotePayload& request = {});
    /// For a message whose answer says nothing. It reaches also a server that is too busy to answer.
    void Tell(int connection, ZServMessage message, const RemotePayload& request = {});
    void TellAll(ZServMessage message, const RemotePayload& request = {});
    /// Asks every server for its alarms, also those that are connected later.
    void ZClientSetAlarmTransmission();
    void ZClientSendUpdateInterval(int connection);
    void ZClientSendHistoryScans(int connection);
    std::optional<ServiceAnswer> AskService(ZServMessage message, const RemotePayload& request, double seconds);

    // What the servers have sent
    std::optional<RemotePayload> ZClientTakeMessage(const QUuid& projectGuid, ZClientMessage message);
    std::vector<ServerAlarmList> AlarmLists() const;
    /// Moves on when a list or the set of connections changes.
    std::uint64_t AlarmVersion() const { return m_alarmVersion; }
    bool IsOutputSet(int connection, const QString& name) const;

    /// Where the service of this working folder listens, 0 without one. Any thread; set before it is used.
    std::function<int()> servicePort = [] { return 0; };
    /// Where projects are made and opened; nothing until that has been chosen.
    std::atomic<std::optional<int>> projectServer{};
    /// The server that has last asked for a script.
    std::atomic<int> scriptConnection = NoConnection;
    /// By connection and project, the latest alarm that was noticed. GUI thread.
    std::map<std::pair<int, QUuid>, int> highestAlarms;
    /// The ids of the channels that a view had when it was closed, by connection and project. GUI thread.
    std::map<std::pair<int, QUuid>, std::vector<int>> closedViews;

private:
    struct ServerState {
        std::shared_ptr<ServerLink> link;
        std::vector<AlarmMessageInfo> alarms;
        BitBuffer outputStates;
        QStringList outputNames;
    };

    /// What came of trying to reach a server.
    struct Attempt {
        std::shared_ptr<ServerLink> link = {}; ///< null when nobody listens there
        std::optional<int> version = {};       ///< of its protocol; nothing when it does not answer
        QString address = {};
    };

    /// GUI thread.
    struct LinkHistory {
        bool lost = false;
        bool lostReported = false;
        double nextAttempt = 0;
        std::future<Attempt> attempt;
        std::vector<QUuid> reopening;       ///< the projects whose views are to open once these answers are there
        std::future<ServerAnswers> answers; ///< to all that opening them asks
    };

    std::set<std::pair<int, QString>> m_toldOfOtherUsers; ///< by connection, GUI thread

    struct Received {
        int connection;
        RemoteFrame frame;
    };

    std::shared_ptr<ServerLink> LinkOf(int connection) const;
    // These give what the user may be told of a failure.
    std::optional<QString> ConnectServer(int connection, Report report);
    std::optional<QString> Adopt(int connection, const Attempt& attempt);
    /// Any thread.
    Attempt TryServer(int connection);
    void DropLink(int connection);
    void NoteLostClick(int connection);
    void CloseLinks();
    void Reconnect();
    void ReopenViews(int connection);
    void AskForViews(int connection);

    // client_messages.cpp
    bool OnReceived(int connection, RemoteFrame frame);
    void HandleReceived();
    void ZClientHandleMessage(int connection, const RemoteFrame& frame);
    bool HandleServerMessage(int connection, const RemoteFrame& frame);
    void AlarmToClient(int connection, const QByteArray& records);
    void TakeOutputStates(int connection, const RemoteFrame& frame);
    void Keep(const RemoteFrame& frame);

    std::atomic<bool> m_closing = false; ///< the program's end waits for no server that is off
    mutable std::mutex m_lock;
    std::array<ServerState, ConnectionCount> m_servers;
    std::deque<Received> m_received; ///< waits for the GUI thread
    qsizetype m_receivedBytes = 0;
    std::atomic<std::uint64_t> m_alarmVersion = 0;
    std::map<int, double> m_nextLostClick; ///< by connection, when one is noted again
    MessageInbox m_inbox;

    // GUI thread
    std::array<LinkHistory, ConnectionCount> m_history;
    std::vector<ZServReconnectionInfo> m_reconnections;
    std::optional<double> m_lastReconnection;
    bool m_wantsAlarms = false;
    bool m_reconnecting = false;
};

/// While it lives the servers hold their data back, so that replies do not queue behind it.
class ServerPause {
public:
    explicit ServerPause(ZClient& client) : m_client(client) { client.TellAll(ZSERV_MSG_SUSPEND_THREADS); }
    ~ServerPause() { m_client.TellAll(ZSERV_MSG_RESUME_THREADS); }
    ServerPause(const ServerPause&) = delete;
    ServerPause& operator=(const ServerPause&) = delete;

private:
    ZClient& m_client;
};

/// The open views of one server, or of all. Any thread.
std::vector<std::shared_ptr<CProject>> RemoteViewsOf(std::optional<int> connection = std::nullopt);
/// Null when there is none, or it is closing.
std::shared_ptr<CProject> FindRemoteOnlineProject(const QUuid& serverGuid,
                                                  std::optional<int> connection = std::nullopt);
