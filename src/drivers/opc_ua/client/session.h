#pragma once

#include "drivers/opc_ua/client/login.h"
#include "drivers/opc_ua/client/secure_channel.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

namespace opcua {

/// The endpoints of the server at `url`. Waits for it.
std::vector<Endpoint> FetchEndpoints(const QString& url, std::chrono::milliseconds limit, StatusCode& status);

struct SessionOptions {
    QString url;
    Login login = {};
    QByteArray serverCertificate = {};
    std::chrono::milliseconds limit{10000}; ///< For each answer of the server.
    std::chrono::seconds reconnectInterval{30};
    QString applicationUri = {};
    QString productUri = {};
    QString applicationName = {};
};

/// A session with one server. It connects at once, keeps the session alive, and after a loss connects again by itself.
/// Any thread. The destructor takes leave of the server, for which it waits briefly.
class Session {
public:
    /// Runs once, on a thread of the session or, when there is no connection, on that of the caller.
    using Completion = std::function<void(const Reply&)>;

    explicit Session(SessionOptions options);
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;
    ~Session();

    /// Waits for the end of the first attempt and tells how it went.
    StatusCode WaitForFirstConnect();
    /// False again while the first attempt is under way.
    bool HasTriedToConnect() const;
    bool IsConnected() const;
    /// The URIs of the server's namespaces, by their index, as of the last connect that began a new session.
    QStringList Namespaces() const;
    /// Asks for them again, since a server may have added some since. Never waits.
    void RefreshNamespaces();

    /// Never waits. Returns a number for `Cancel`.
    std::uint32_t Send(Request request, Completion completion);
    /// Drops the reply, unless its completion is running already.
    void Cancel(std::uint32_t requestId);
    /// Sends and waits.
    Reply Call(const Request& request);

    /// Begins the leave-taking without waiting for its end. What was sent is still answered.
    void BeginClose();
    bool HasClosed() const;

private:
    struct Outgoing {
        std::uint32_t requestId;
        Request request;
    };
    struct Waiting {
        Service service;
        Completion completion;
    };
    enum class State {
        Connecting,
        Connected,
        Lost,
        Closed
    };

    void Run(const std::stop_token& stop);
    StatusCode Connect(const std::stop_token& stop);
    StatusCode Create(const std::stop_token& stop);
    StatusCode Activate(const std::stop_token& stop);
    void ReadNamespaces(const std::stop_token& stop);
    Reply Exchange(const Request& request, const std::stop_token& stop);
    std::uint32_t NextRequestId();
    void Serve(const std::stop_token& stop);
    /// Gives the time of the next upkeep; nothing when the connection is dead.
    std::optional<Clock::time_point> Maintain();
    /// Sends what is waiting. False when the connection is broken.
    bool SendAll();
    /// Gives the server a moment to answer what is open.
    void Drain();
    void Receive(const std::stop_token& stop);
    void Deliver(const Message& message);
    void FailAll(StatusCode status);
    void NoteEnd();
    void Leave();

    const SessionOptions m_options;

    mutable std::mutex m_mutex;
    std::condition_variable_any m_changed;
    State m_state = State::Connecting;
    std::optional<StatusCode> m_firstResult;
    QStringList m_namespaces;
    std::uint32_t m_lastRequestId = SecureChannel::OwnRequestId;
    std::deque<Outgoing> m_outgoing;
    std::map<std::uint32_t, Waiting> m_waiting;
    bool m_ended = false; ///< The receiving thread has found the connection broken.

    std::atomic<Clock::time_point> m_lastReceived{};
    Clock::time_point m_lastProbe{};

    // Of the session's own thread.
    std::unique_ptr<SecureChannel> m_channel;
    NodeId m_authenticationToken; ///< Null: the server knows no session of ours.
    QByteArray m_serverCertificate;
    QByteArray m_serverNonce;

    std::jthread m_thread; ///< Last, so that it ends before the rest goes.
};

// These keep to the number of nodes that the server takes at once, and wait for all its replies.

/// How many nodes it takes in a read, and in a write.
std::size_t MostNodesPerRead(Session& session);
std::size_t MostNodesPerWrite(Session& session);

struct ReadAnswer {
    std::vector<Reply> replies;    ///< To which the values point.
    std::vector<DataValue> values; ///< One for each item; empty after a failure.
};
ReadAnswer Read(Session& session, const std::vector<ReadItem>& items, double maxAgeMilliseconds);

/// The references of each node, however many replies they take.
std::vector<std::vector<Reference>> Browse(Session& session, const std::vector<NodeId>& nodes,
                                           const NodeId& referenceType);
/// The node at the end of each path, null for none; empty after a failure.
std::vector<NodeId> FindNodes(Session& session, const std::vector<BrowsePath>& paths);

} // namespace opcua
