#pragma once

// Names, addresses and reachability of IPv4 hosts. Any thread.

#include <QString>
#include <QStringList>

#include <chrono>

namespace platform {

/// The dotted addresses of a name; empty when it is unknown.
QStringList HostAddresses(const QString& name);

/// Whether the host at a dotted address answers an ICMP echo request. Where the system allows this user no ICMP
/// socket, a TCP connect stands in: a host that accepts or refuses it is there.
bool PingAddress(const QString& address, std::chrono::milliseconds limit);

} // namespace platform
