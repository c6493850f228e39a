#include "platform/io/udp_socket.h"

#include "platform/io/fixed_ports.h"
#include "platform/io/io_wait.h"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace platform {

UdpSocket::UdpSocket() : m_fd(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0))
{
    SetSocketOption(m_fd, SOL_SOCKET, SO_BROADCAST, 1);
}

UdpSocket::~UdpSocket()
{
    if (m_fd >= 0)
        close(m_fd);
}

bool UdpSocket::Bind(const QString& address, int port)
{
    return BindSocket(m_fd, address, port);
}

int UdpSocket::Port() const
{
    return LocalPort(m_fd);
}

bool UdpSocket::Send(const QString& address, int port, QByteArrayView data)
{
    const auto peer = SocketAddress(address, ActualPort(port));
    return peer && sendto(m_fd, data.data(), static_cast<std::size_t>(data.size()), 0,
                          reinterpret_cast<const sockaddr*>(&*peer), sizeof *peer) == data.size();
}

std::optional<Datagram> UdpSocket::Receive(std::chrono::milliseconds limit)
{
    constexpr qsizetype LargestDatagram = 65536;
    if (!Deadline(limit).Wait(m_fd, POLLIN))
        return std::nullopt;
    QByteArray data(LargestDatagram, Qt::Uninitialized);
    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    const ssize_t count = recvfrom(m_fd, data.data(), LargestDatagram, 0, reinterpret_cast<sockaddr*>(&peer), &size);
    if (count < 0)
        return std::nullopt;
    return Datagram{data.first(count), DottedAddress(peer), ntohs(peer.sin_port)};
}

} // namespace platform
