#include "platform/io/hosts.h"

#include "platform/io/io_wait.h"
#include "platform/io/tcp_socket.h"

#include <QScopeGuard>

#include <array>
#include <cerrno>
#include <netdb.h>
#include <netinet/ip_icmp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace platform {
namespace {

constexpr int EchoDataSize = 32;
constexpr int EchoTimeToLive = 30;
constexpr int TcpEchoPort = 7;

/// The kernel fills in the identifier and the checksum, and hands this socket only the replies to its own requests.
bool EchoIsAnswered(int fd, const sockaddr_in& peer, std::chrono::milliseconds limit)
{
    std::array<std::uint8_t, sizeof(icmphdr) + EchoDataSize> packet{ICMP_ECHO};
    SetSocketOption(fd, IPPROTO_IP, IP_TTL, EchoTimeToLive);
    if (sendto(fd, packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr*>(&peer), sizeof peer) < 0)
        return false;
    return Deadline(limit).Wait(fd, POLLIN) && recv(fd, packet.data(), packet.size(), 0) > 0 &&
           packet[0] == ICMP_ECHOREPLY;
}

bool ConnectIsAnswered(const QString& address, std::chrono::milliseconds limit)
{
    TcpSocket probe;
    if (!probe.Create())
        return false;
    probe.BeginConnect(address, TcpEchoPort);
    return probe.WaitConnected(limit) == ConnectProgress::Connected || probe.ConnectError() == ECONNREFUSED;
}

} // namespace

QStringList HostAddresses(const QString& name)
{
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (name.isEmpty() || getaddrinfo(name.toUtf8().constData(), nullptr, &wanted, &found) != 0)
        return {};
    QStringList addresses;
    for (const addrinfo* entry = found; entry; entry = entry->ai_next)
        addresses.append(DottedAddress(*reinterpret_cast<const sockaddr_in*>(entry->ai_addr)));
    freeaddrinfo(found);
    return addresses;
}

bool PingAddress(const QString& address, std::chrono::milliseconds limit)
{
    const auto peer = SocketAddress(address, 0);
    if (!peer || peer->sin_addr.s_addr == INADDR_ANY)
        return false;
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_ICMP);
    if (fd < 0)
        return ConnectIsAnswered(address, limit);
    const auto closer = qScopeGuard([fd] { close(fd); });
    return EchoIsAnswered(fd, *peer, limit);
}

} // namespace platform
