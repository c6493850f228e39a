#pragma once

// Many instruments listen on a port that cannot be set (21, 80, 102, 111, 5025, 8880), and that a test may not take.
// Every outgoing TCP connection and datagram goes through this table, which only tests fill. Any thread.

namespace platform {

/// The port itself, unless it is moved. Only code that connects through another library has to ask.
int ActualPort(int port);

/// While it lives, what is meant for `fixedPort` goes to `actualPort`.
class MovedPort {
public:
    MovedPort(int fixedPort, int actualPort);
    MovedPort(const MovedPort&) = delete;
    MovedPort& operator=(const MovedPort&) = delete;
    ~MovedPort();

private:
    int m_fixedPort;
};

} // namespace platform
