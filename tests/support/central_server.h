#pragma once

#include "support/child_process.h"
#include "support/peers.h"

/// Plays the central server (KRS) on a free loopback port, and makes it that of the settings. It closes a connection
/// on any frame or code that it does not know. Its store is a folder of files.
class CentralServer {
public:
    CentralServer();

    /// It is down at first.
    void Up();
    void Down() { m_process.reset(); }
    /// "user.inf", "admin.log" or a month's audit file. These change how it acts: "version", "reserved", "short"
    /// (downloads lack their last byte) and "mute" (the code that gets no reply).
    void Store(const QString& name, const QByteArray& content) const;
    /// A line for each frame but the version requests: the code, a blank and the payload with '|' for zeros.
    QStringList Received() const;

private:
    int m_port = FreePort();
    std::unique_ptr<ChildProcess> m_process;
};
