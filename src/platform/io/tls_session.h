#pragma once

#include "platform/io/io_wait.h"
#include "platform/io/tcp_socket.h"

#include <functional>
#include <openssl/types.h>

namespace platform {

/// TLS over a non-blocking socket that someone else owns. For `TcpSocket` only; the results are as told there.
class TlsSession {
public:
    /// Null when the session cannot be set up, for instance with an unreadable file.
    static std::unique_ptr<TlsSession> ForClient(int fd, const TlsOptions& options);
    static std::unique_ptr<TlsSession> ForServer(int fd, const TlsIdentity& identity);

    /// Takes over the session.
    TlsSession(int fd, SSL* session);
    TlsSession(const TlsSession&) = delete;
    TlsSession& operator=(const TlsSession&) = delete;
    ~TlsSession();

    bool Handshake(const Deadline& deadline);
    std::optional<std::size_t> Receive(std::span<std::uint8_t> buffer, const Deadline& deadline, bool peek);
    std::optional<std::size_t> Send(QByteArrayView data, const Deadline& deadline);
    /// Tells the peer that nothing more is sent.
    void Shutdown();

    /// Why the calling thread's last set-up or handshake failed; the session may be null.
    static QString ErrorText(const TlsSession* session);

private:
    std::optional<std::size_t> Drive(const std::function<int()>& call, const Deadline& deadline);

    int m_fd;
    SSL* m_session;
    bool m_broken = false;
};

} // namespace platform
