#pragma once

// Names, addresses and reachability of IPv4 hosts. Any thread.

#include <QString>
#include <QStringList>

#include <chrono>
#include <optional>

namespace platform {

/// The dotted addresses of a name; empty when it is unknown, and nothing when no name server answers. It can take many
/// seconds to find that out.
std::optional<QStringList> HostAddresses(const QString& name);

/// Whether the host at a dotted address answers an ICMP echo request. Where the system allows this user no ICMP
/// socket, a TCP connect stands in: a host that accepts or refuses it is there.
bool PingAddress(const QString& address, std::chrono::milliseconds limit, int servicePort = 0);
/// That stand-in. It tries the echo port and, for a host that drops it, `servicePort` unless that is 0.
bool AnswersConnect(const QString& address, std::chrono::milliseconds limit, int servicePort);

} // namespace platform
