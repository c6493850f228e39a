#pragma once

#include "features/web/http/http_connection.h"

#include <list>
#include <mutex>

/// Accepts clients and gives each a thread. For one thread, unless said otherwise.
class HttpListener {
public:
    /// One more pushes out the client that has been silent for longest.
    static constexpr int MostConnections = 256;

    explicit HttpListener(std::function<HttpAnswer(const HttpRequest&)> handler);
    ~HttpListener();

    /// Only while it is stopped. False when the port cannot be had.
    bool Start(const QString& address, int port, std::shared_ptr<const platform::TlsIdentity> identity = {});
    /// Takes no further requests; those that are being answered go on.
    void RequestStop();
    /// Also ends the connections. A handler that does not return within five seconds is left to finish by itself.
    void Stop();

    void SetPatience(std::chrono::milliseconds patience) { m_service.patience = patience; }
    int Port() const { return m_port; }

    // Any thread.
    WebServerState State() const { return m_service.state; }
    int ActiveConnections() const;

private:
    void WebServerThread(const std::shared_ptr<const platform::TlsIdentity>& identity);
    void AcceptClient(const std::shared_ptr<const platform::TlsIdentity>& identity);
    bool MakeRoom();
    void DropEndedConnections();
    void WaitForConnections(double seconds) const;

    HttpService m_service;
    platform::TcpListener m_listener;
    int m_port = 0;
    mutable std::mutex m_connectionsLock;
    std::list<WSConnectionInfo> m_connections;
    std::jthread m_thread;
};
