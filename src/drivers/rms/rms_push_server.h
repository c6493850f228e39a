#pragma once

#include "drivers/rms/rms_push_connection.h"

#include <mutex>
#include <thread>
#include <vector>

/// Listens for loggers and gateways as long as there is a device of theirs, unless the service does so. It follows the
/// configured port by itself.
class RMSPushServer {
public:
    /// Nothing when it runs already. Any thread, as `Stop`.
    void Start();
    void Stop();

private:
    void Run(const std::stop_token& stop);
    bool UpdateListener();
    void Accept();

    platform::TcpListener m_listener;
    int m_port = 0;
    int m_reportedPort = 0;
    std::vector<RMSPushConnection> m_connections; ///< The oldest first.
    std::mutex m_threadMutex;
    std::jthread m_thread; ///< Last, since it uses the rest.
};
