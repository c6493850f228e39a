#pragma once

#include "drivers/wits/wits_records.h"
#include "platform/io/tcp_socket.h"

#include <thread>

/// The port to which well-site systems connect. All that they send feeds one text, and a text for them goes to
/// whichever is there. Any thread.
class WITSServer {
public:
    explicit WITSServer(int port);

    int Port() const { return m_port; }

    WITSReceiveText received;
    /// While nobody takes them, only the newest records wait.
    void Send(const QByteArray& text);

private:
    struct Connection {
        platform::TcpSocket socket;
        WITSLineCollector lines = {};
    };

    void Run(const std::stop_token& stop);
    bool UpdateListener();
    bool Serve(Connection& connection);
    bool SendPendingText(platform::TcpSocket& socket);

    const int m_port;
    platform::TcpListener m_listener;
    std::mutex m_sendMutex;
    QByteArray m_sendText;
    std::jthread m_thread; ///< Last, since it uses the rest.
};
