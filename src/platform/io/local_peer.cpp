#include "platform/io/local_peer.h"

#include "platform/io/tcp_socket.h"

#include <QFile>
#include <QScopeGuard>

#include <array>
#include <cstdio>
#include <ifaddrs.h>
#include <netinet/in.h>
#include <pwd.h>
#include <sys/socket.h>
#include <unistd.h>

namespace platform {
namespace {

struct Ends {
    sockaddr_in own{};
    sockaddr_in peer{};
};

std::optional<Ends> EndsOf(int fd)
{
    Ends ends;
    socklen_t ownSize = sizeof ends.own;
    socklen_t peerSize = sizeof ends.peer;
    if (getsockname(fd, reinterpret_cast<sockaddr*>(&ends.own), &ownSize) != 0 ||
        getpeername(fd, reinterpret_cast<sockaddr*>(&ends.peer), &peerSize) != 0)
        return std::nullopt;
    return ends;
}

bool IsOfThisComputer(const in_addr& address)
{
    if (ntohl(address.s_addr) >> 24 == IN_LOOPBACKNET)
        return true;
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        return false;
    const auto release = qScopeGuard([first] { freeifaddrs(first); });
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET &&
            reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr.s_addr == address.s_addr)
            return true;
    }
    return false;
}

/// As the system's socket tables write it: the address is the number that lies in memory. A program may also have
/// connected by a socket for both kinds of addresses, which is in the other table.
QByteArray TableEntry(const sockaddr_in& end, bool inIpv6Table)
{
    std::array<char, 64> text{};
    std::snprintf(text.data(), text.size(), "%s%08X:%04X", inIpv6Table ? "0000000000000000FFFF0000" : "",
                  end.sin_addr.s_addr, ntohs(end.sin_port));
    return text.data();
}

std::optional<uid_t> OwnerInTable(const Ends& ends, bool ipv6)
{
    enum Field {
        LocalEnd = 1,
        RemoteEnd = 2,
        User = 7,
        Inode = 9
    };
    QFile table(ipv6 ? "/proc/net/tcp6" : "/proc/net/tcp");
    if (!table.open(QIODevice::ReadOnly))
        return std::nullopt;
    const QByteArray local = TableEntry(ends.peer, ipv6);
    const QByteArray remote = TableEntry(ends.own, ipv6);
    for (const QByteArray& line : table.readAll().split('\n')) {
        if (!line.contains(local))
            continue;
        const QList<QByteArray> fields = line.simplified().split(' ');
        // One that no program holds any more is said to be root's.
        if (fields.size() > Inode && fields[LocalEnd] == local && fields[RemoteEnd] == remote && fields[Inode] != "0")
            return fields[User].toUInt();
    }
    return std::nullopt;
}

QString NameOf(uid_t user)
{
    std::array<char, 16384> buffer;
    passwd account{};
    passwd* found = nullptr;
    getpwuid_r(user, &account, buffer.data(), buffer.size(), &found);
    return found ? QString::fromLocal8Bit(account.pw_name) : QString::number(user);
}

} // namespace

std::optional<LocalPeer> FindLocalPeer(const TcpSocket& connection)
{
    const std::optional<Ends> ends = EndsOf(connection.Descriptor());
    if (ends && !IsOfThisComputer(ends->peer.sin_addr))
        return std::nullopt;
    for (const bool ipv6 : {false, true}) {
        const std::optional<uid_t> owner = ends ? OwnerInTable(*ends, ipv6) : std::nullopt;
        if (owner == geteuid() || owner == 0U)
            return LocalPeer{.isOwnUser = true};
        // The look-up may wait for a directory server.
        if (owner)
            return LocalPeer{.user = NameOf(*owner)};
    }
    return LocalPeer{};
}

} // namespace platform
