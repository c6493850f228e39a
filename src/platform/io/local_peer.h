#pragma once

#include <QString>

#include <optional>

namespace platform {

class TcpSocket;

/// The other end of a connection, when a program of this computer has it.
struct LocalPeer {
    bool isOwnUser = false; ///< the user whose program this is, or root, who may do all that he may
    QString user;           ///< a stranger's login name; empty when his program has closed its end already
};

/// Of an accepted connection; nothing when it comes from another computer. Any thread.
std::optional<LocalPeer> FindLocalPeer(const TcpSocket& connection);

} // namespace platform
