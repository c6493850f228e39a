#pragma once

#include <functional>
#include <memory>

/// How a service and the desktop program on the same working folder find each other. Any thread.
struct ServiceContact {
    std::function<bool()> isRunning;
    std::function<int()> readPort; ///< at which it listens, 0 without one
    std::function<void(int port)> publishPort;
};

/// Connects the remote server and the remote client for as long as the result lives.
std::shared_ptr<void> RegisterRemoteLink(ServiceContact service);
