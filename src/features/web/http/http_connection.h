#pragma once

#include "features/web/http/http_message.h"
#include "platform/io/tcp_socket.h"

#include <atomic>
#include <functional>
#include <thread>

enum WebServerState {
    WS_STATE_STOPPED = 0,
    WS_STATE_RUNNING = 1,
    WS_STATE_STOPPING = 2,
    WS_STATE_ENDED = 3, ///< the port is closed; answers may still be on their way
};

/// What all connections of a server share. It outlives them.
struct HttpService {
    /// Called on the connections' threads.
    std::function<HttpAnswer(const HttpRequest&)> handler;
    std::atomic<WebServerState> state = WS_STATE_STOPPED;
    /// For the handshake, for a whole request head, and for a client that takes no more bytes.
    std::chrono::milliseconds patience{15000};
};

/// One client, served by a thread of its own from construction on. The owner may call it from any thread.
class WSConnectionInfo {
public:
    /// Without an identity it speaks plain HTTP.
    WSConnectionInfo(const HttpService& service, platform::TcpSocket socket,
                     std::shared_ptr<const platform::TlsIdentity> identity);

    bool HasEnded() const { return m_ended; }
    /// Since when it has been waiting for its client, by `GetPerformanceSeconds`. Nothing while an answer is being
    /// built, and once it has been interrupted.
    std::optional<double> WaitingSince() const;
    bool IsInterrupted() const { return m_interrupted; }
    void Interrupt();

private:
    enum class Arrival {
        Bytes,
        Nothing,
        Closed
    };

    void WebServerConnectionThread();
    /// False when the connection is to end.
    bool ServeRequest();
    std::optional<qsizetype> ReceiveHead();
    /// False when it has not come whole: a command that is cut short may be another one.
    bool ReceiveBody(HttpRequest& request, qsizetype headLength);
    Arrival WSReceive();
    bool WSSend(const HttpAnswer& answer, bool closing);
    void CloseSocketGracefully();

    const HttpService& m_service;
    platform::TcpSocket m_socket; ///< closed only after the thread, so that `Interrupt` never meets another's socket
    const std::shared_ptr<const platform::TlsIdentity> m_identity;
    const QString m_client;
    const int m_number;
    QByteArray m_received;
    std::atomic<double> m_waitingSince;
    std::atomic<bool> m_working = false;
    std::atomic<bool> m_interrupted = false;
    std::atomic<bool> m_ended = false;
    std::jthread m_thread;
};
