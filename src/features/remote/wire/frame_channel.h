#pragma once

#include "common/time/clock.h"
#include "features/remote/wire/remote_frame.h"
#include "platform/io/tcp_socket.h"

#include <mutex>

/// A TCP connection that carries frames. No sender ever waits for the peer: what the socket does not take is kept, in
/// order, and goes out while one thread keeps calling `Receive`.
class FrameChannel {
public:
    enum class Event {
        Idle,
        Frame,
        BadHeader,
        Stalled, ///< the rest of a frame did not come in time; only its header is given
        Closed,
    };

    FrameChannel(platform::TcpSocket socket, const FrameRules& rules);

    /// Any thread, these three.
    void Send(QByteArrayView bytes);
    qsizetype Unsent() const;
    void Close() { m_socket.Interrupt(); }

    /// Waits at most `wait`. Nothing is read while more than `mostUnsent` bytes wait to go out.
    Event Receive(RemoteFrame& frame, std::chrono::milliseconds wait, qsizetype mostUnsent);
    /// Forgets what has arrived, so as to find the start of a frame again.
    void Discard() { m_reader.Discard(); }
    /// Seconds since bytes last came.
    double Silence() const { return GetPerformanceSeconds() - m_lastInput; }

private:
    /// False when the connection has ended, or the peer has long taken nothing.
    bool Flush();
    Event NextEvent(RemoteFrame& frame);

    platform::TcpSocket m_socket;
    FrameReader m_reader;
    double m_lastInput = GetPerformanceSeconds();

    mutable std::mutex m_outputLock;
    QByteArray m_output;
    std::chrono::steady_clock::time_point m_lastOutput;
};

/// How long a peer may take, by the settings.
std::chrono::seconds PeerTimeout();
