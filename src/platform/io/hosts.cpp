#include "platform/io/hosts.h"

#include "platform/io/io_wait.h"
#include "platform/io/tcp_socket.h"

#include <QScopeGuard>

#include <array>
#include <atomic>
#include <cerrno>
#include <cstring>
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

std::uint16_t InternetChecksum(std::span<const std::uint8_t> bytes)
{
    std::uint32_t sum = 0;
    for (std::size_t at = 0; at + 1 < bytes.size(); at += 2)
        sum += bytes[at] << 8 | bytes[at + 1];
    while (sum > 0xFFFF)
        sum = (sum & 0xFFFF) + (sum >> 16);
    return htons(static_cast<std::uint16_t>(~sum));
}

/// A raw socket gets all ICMP packets of the peer, each behind its IP header.
bool RawEchoIsAnswered(int fd, const sockaddr_in& peer, std::chrono::milliseconds limit)
{
    static std::atomic<std::uint16_t> sequence = 0;
    icmphdr request{};
    request.type = ICMP_ECHO;
    request.un.echo = {static_cast<std::uint16_t>(getpid()), ++sequence};
    std::array<std::uint8_t, sizeof(icmphdr) + EchoDataSize> packet{};
    std::memcpy(packet.data(), &request, sizeof request);
    request.checksum = InternetChecksum(packet);
    std::memcpy(packet.data(), &request, sizeof request);
    SetSocketOption(fd, IPPROTO_IP, IP_TTL, EchoTimeToLive);
    if (connect(fd, reinterpret_cast<const sockaddr*>(&peer), sizeof peer) != 0 ||
        send(fd, packet.data(), packet.size(), 0) < 0)
        return false;

    const Deadline deadline(limit);
    do {
        std::array<std::uint8_t, MAX_IPOPTLEN + sizeof(iphdr) + sizeof(icmphdr)> received{};
        if (!deadline.Wait(fd, POLLIN) || recv(fd, received.data(), received.size(), 0) <= 0)
            return false;
        icmphdr reply{};
        const std::size_t headerSize = (received[0] & 0xF) * sizeof(std::uint32_t);
        std::memcpy(&reply, &received[headerSize], sizeof reply);
        if (reply.type == ICMP_ECHOREPLY && reply.un.echo.id == request.un.echo.id &&
            reply.un.echo.sequence == request.un.echo.sequence)
            return true;
    } while (deadline.Remaining().count() > 0);
    return false;
}

bool ConnectIsAnswered(const QString& address, int port, std::chrono::milliseconds limit)
{
    TcpSocket probe;
    if (!probe.Create())
        return false;
    probe.BeginConnect(address, port);
    return probe.WaitConnected(limit) == ConnectProgress::Connected || probe.ConnectError() == ECONNREFUSED;
}

} // namespace

std::optional<QStringList> HostAddresses(const QString& name)
{
    QStringList addresses;
    // Blanks often come along when an address is pasted.
    const QByteArray host = DecimalAddress(name.trimmed()).toUtf8();
    if (host.isEmpty())
        return addresses;
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (const int error = getaddrinfo(host.constData(), nullptr, &wanted, &found); error != 0)
        return error == EAI_NONAME || error == EAI_NODATA ? std::optional(addresses) : std::nullopt;
    for (const addrinfo* entry = found; entry; entry = entry->ai_next)
        addresses.append(DottedAddress(*reinterpret_cast<const sockaddr_in*>(entry->ai_addr)));
    freeaddrinfo(found);
    return addresses;
}

bool AnswersConnect(const QString& address, std::chrono::milliseconds limit, int servicePort)
{
    if (servicePort == 0)
        return ConnectIsAnswered(address, TcpEchoPort, limit);
    // The service comes second: an instrument that takes only one connection is better left alone.
    return ConnectIsAnswered(address, TcpEchoPort, limit / 2) || ConnectIsAnswered(address, servicePort, limit / 2);
}

bool PingAddress(const QString& address, std::chrono::milliseconds limit, int servicePort)
{
    const auto peer = SocketAddress(address, 0);
    if (!peer || peer->sin_addr.s_addr == INADDR_ANY)
        return false;
    for (const int kind : {SOCK_DGRAM, SOCK_RAW}) {
        const int fd = socket(AF_INET, kind | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_ICMP);
        if (fd < 0)
            continue;
        const auto closer = qScopeGuard([fd] { close(fd); });
        return kind == SOCK_RAW ? RawEchoIsAnswered(fd, *peer, limit) : EchoIsAnswered(fd, *peer, limit);
    }
    return AnswersConnect(address, limit, servicePort);
}

} // namespace platform
