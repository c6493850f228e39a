#pragma once

// What the serial line and the sockets share. For this folder only.

#include <QString>

#include <chrono>
#include <netinet/in.h>
#include <optional>

namespace platform {

/// A time limit that several waits share.
class Deadline {
public:
    explicit Deadline(std::chrono::milliseconds limit) : m_end(std::chrono::steady_clock::now() + limit) {}

    /// Waits for poll events, an error or a hang-up. False when the time passes first.
    bool Wait(int fd, short events) const;
    std::chrono::milliseconds Remaining() const;

private:
    std::chrono::steady_clock::time_point m_end;
};

/// Whether the call that has just failed only has to be repeated later.
bool WouldBlock();

/// A dotted address without leading zeros, which instruments show and the system takes for octal numbers. Other names
/// stay as they are.
QString DecimalAddress(const QString& address);
/// Nothing for a text that is no dotted address, or a port out of range.
std::optional<sockaddr_in> SocketAddress(const QString& address, int port);
QString DottedAddress(const sockaddr_in& address);
/// An empty address means every interface.
bool BindSocket(int fd, const QString& address, int port);
int LocalPort(int fd);
void SetSocketOption(int fd, int level, int option, int value);

} // namespace platform
