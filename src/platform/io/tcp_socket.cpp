#include "platform/io/tcp_socket.h"

#include "platform/io/fixed_ports.h"
#include "platform/io/io_wait.h"
#include "platform/io/tls_session.h"

#include <cerrno>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

namespace platform {
namespace {

constexpr int SocketMode = SOCK_NONBLOCK | SOCK_CLOEXEC;

/// Repeats a recv or send until it moves bytes: 0 on time-out, nothing when the connection has ended.
template <class Call>
std::optional<std::size_t> Transfer(int fd, short event, const Deadline& deadline, Call call)
{
    do {
        const ssize_t count = call();
        if (count > 0)
            return count;
        if (count == 0 || !WouldBlock())
            return std::nullopt;
    } while (deadline.Remaining().count() > 0 && deadline.Wait(fd, event));
    return 0;
}

std::optional<sockaddr_in> PeerOf(int fd)
{
    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    return getpeername(fd, reinterpret_cast<sockaddr*>(&peer), &size) == 0 ? std::optional(peer) : std::nullopt;
}

} // namespace

TcpSocket::TcpSocket() = default;

TcpSocket::TcpSocket(TcpSocket&& other) noexcept
{
    *this = std::move(other);
}

TcpSocket& TcpSocket::operator=(TcpSocket&& other) noexcept
{
    std::swap(m_fd, other.m_fd);
    std::swap(m_connectError, other.m_connectError);
    std::swap(m_tls, other.m_tls);
    std::swap(m_tlsError, other.m_tlsError);
    return *this;
}

TcpSocket::~TcpSocket()
{
    Close();
}

bool TcpSocket::Create()
{
    Close();
    m_connectError = 0;
    m_tlsError.clear();
    m_fd = socket(AF_INET, SOCK_STREAM | SocketMode, 0);
    // Or a command that follows another one without an answer would be held back until the peer confirms the first,
    // which takes it up to 0.2 s. Connections that a listener accepts inherit this.
    SetSocketOption(m_fd, IPPROTO_TCP, TCP_NODELAY, 1);
    return IsOpen();
}

void TcpSocket::SetKeepAlive()
{
    SetSocketOption(m_fd, SOL_SOCKET, SO_KEEPALIVE, 1);
}

void TcpSocket::SetReceiveBufferSize(int bytes)
{
    SetSocketOption(m_fd, SOL_SOCKET, SO_RCVBUF, bytes);
}

bool TcpSocket::Bind(const QString& localAddress)
{
    return BindSocket(m_fd, localAddress, 0);
}

void TcpSocket::BeginConnect(const QString& address, int port)
{
    const auto peer = SocketAddress(address, ActualPort(port));
    // Linux would take 0.0.0.0, the address of a device that is not set up yet, for this computer.
    if (!peer || peer->sin_addr.s_addr == INADDR_ANY)
        m_connectError = EADDRNOTAVAIL;
    else if (connect(m_fd, reinterpret_cast<const sockaddr*>(&*peer), sizeof *peer) != 0 && errno != EINPROGRESS)
        m_connectError = errno;
}

ConnectProgress TcpSocket::WaitConnected(std::chrono::milliseconds limit)
{
    if (!IsOpen() || m_connectError != 0)
        return ConnectProgress::Failed;
    if (!Deadline(limit).Wait(m_fd, POLLOUT))
        return ConnectProgress::Pending;
    m_connectError = PendingError().value_or(EBADF);
    return m_connectError == 0 ? ConnectProgress::Connected : ConnectProgress::Failed;
}

std::optional<int> TcpSocket::PendingError() const
{
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(m_fd, SOL_SOCKET, SO_ERROR, &error, &size) != 0)
        return std::nullopt;
    return error;
}

QString TcpSocket::PeerAddress() const
{
    const std::optional<sockaddr_in> peer = PeerOf(m_fd);
    return peer ? DottedAddress(*peer) : QString();
}

int TcpSocket::PeerPort() const
{
    return ntohs(PeerOf(m_fd).value_or(sockaddr_in{}).sin_port);
}

bool TcpSocket::StartTls(const TlsOptions& options, std::chrono::milliseconds limit)
{
    return Handshake(TlsSession::ForClient(m_fd, options), limit);
}

bool TcpSocket::AcceptTls(const TlsIdentity& identity, std::chrono::milliseconds limit)
{
    return Handshake(TlsSession::ForServer(m_fd, identity), limit);
}

bool TcpSocket::Handshake(std::unique_ptr<TlsSession> session, std::chrono::milliseconds limit)
{
    if (!session || !session->Handshake(Deadline(limit))) {
        m_tlsError = TlsSession::ErrorText(session.get());
        return false;
    }
    m_tls = std::move(session);
    return true;
}

std::optional<std::size_t> TcpSocket::Read(std::span<std::uint8_t> buffer, std::chrono::milliseconds limit)
{
    return Receive(buffer, limit, false);
}

std::optional<std::size_t> TcpSocket::Peek(std::span<std::uint8_t> buffer, std::chrono::milliseconds limit)
{
    return Receive(buffer, limit, true);
}

std::optional<std::size_t> TcpSocket::Receive(std::span<std::uint8_t> buffer, std::chrono::milliseconds limit,
                                              bool peek)
{
    if (buffer.empty())
        return 0;
    const Deadline deadline(limit);
    if (m_tls)
        return m_tls->Receive(buffer, deadline, peek);
    return Transfer(m_fd, POLLIN, deadline,
                    [&] { return recv(m_fd, buffer.data(), buffer.size(), peek ? MSG_PEEK : 0); });
}

std::optional<std::size_t> TcpSocket::Write(QByteArrayView data, std::chrono::milliseconds limit)
{
    QByteArrayView rest = data;
    const auto sendRest = [&] { return send(m_fd, rest.data(), static_cast<std::size_t>(rest.size()), MSG_NOSIGNAL); };
    while (!rest.isEmpty()) {
        const Deadline deadline(limit);
        const auto count = m_tls ? m_tls->Send(rest, deadline) : Transfer(m_fd, POLLOUT, deadline, sendRest);
        if (!count)
            return std::nullopt;
        if (*count == 0)
            break;
        rest = rest.sliced(static_cast<qsizetype>(*count));
    }
    return data.size() - rest.size();
}

void TcpSocket::ShutdownSending()
{
    if (m_tls)
        m_tls->Shutdown();
    shutdown(m_fd, SHUT_WR);
}

void TcpSocket::Interrupt()
{
    shutdown(m_fd, SHUT_RDWR);
}

void TcpSocket::Close()
{
    if (!IsOpen())
        return;
    ShutdownSending();
    m_tls.reset();
    close(std::exchange(m_fd, -1));
}

bool TcpListener::Listen(const QString& address, int port)
{
    if (!m_socket.Create())
        return false;
    SetSocketOption(m_socket.m_fd, SOL_SOCKET, SO_REUSEADDR, 1);
    // After a power cut a service is up before the network has given the computer its address.
    SetSocketOption(m_socket.m_fd, IPPROTO_IP, IP_FREEBIND, 1);
    if (!BindSocket(m_socket.m_fd, address, port) || listen(m_socket.m_fd, SOMAXCONN) != 0)
        Close();
    return IsListening();
}

int TcpListener::Port() const
{
    return LocalPort(m_socket.m_fd);
}

std::optional<TcpSocket> TcpListener::Accept(std::chrono::milliseconds limit)
{
    if (!IsListening() || !Deadline(limit).Wait(m_socket.m_fd, POLLIN))
        return std::nullopt;
    TcpSocket connection;
    connection.m_fd = accept4(m_socket.m_fd, nullptr, nullptr, SocketMode);
    if (!connection.IsOpen())
        return std::nullopt;
    return connection;
}

} // namespace platform
