#pragma once

#include "engine/devices/ports/port.h"
#include "platform/io/tcp_socket.h"

#include <QString>

enum class ConnectResult {
    Failed = 0,
    Connected = 1,
    InProgress = 11
};

/// A TCP client connection, optionally under TLS. Devices with the same address and port share one.
class XNet final : public Port {
public:
    /// `Failed` also when it is connected already. After `InProgress`, call it again: it gives `Failed` and changes
    /// nothing while `IsConnecting`, then the outcome. A connect that hangs for some seconds is begun anew.
    ConnectResult Connect(const QString& host, int port, OpenFlags flags);
    /// `Failed` also without a socket.
    platform::ConnectProgress WaitConnected(float seconds);
    /// How `StartTls` and the flag `Tls` check the server. By default they check nothing.
    void SetTlsOptions(const platform::TlsOptions& options) { m_tlsOptions = options; }
    bool StartTls();
    /// Why the last handshake failed.
    const QString& TlsError() const { return m_socket.TlsError(); }
    void Close() override;
    /// May be called by another thread, to wake a waiting reader.
    void Interrupt() { m_socket.Interrupt(); }

    /// The connection goes on as if it had been made `NonBlocking`: the measurement has come to share it.
    void MakeNonBlocking() { m_nonBlocking = true; }
    /// Until `Close`, or until a read or write finds that the peer has ended the connection.
    bool IsConnected() const { return m_connected; }
    bool IsConnecting() const { return m_connecting; }
    /// A connect is under way, has no outcome yet and is not overdue: there is no point in calling `Connect` now.
    bool IsStillConnecting();
    bool HasReceivedWithin(double seconds) const;
    /// Dotted address and port of the last blocking connect, by which devices find a connection to share.
    const QString& Host() const { return m_host; }
    int Descriptor() const { return m_socket.Descriptor(); }

    /// A line cut short by the time limit counts. One that reaches `maxLength` unterminated loses its last byte.
    std::optional<QByteArray> ReadLine(int maxLength) override;
    std::size_t ReadExact(std::span<std::uint8_t> buffer) override { return ReadExact(buffer, true); }
    /// Without `switchToBlocking`, a `NonBlocking` connection takes only what has arrived.
    std::size_t ReadExact(std::span<std::uint8_t> buffer, bool switchToBlocking);
    bool Write(QByteArrayView data) override;

    /// Like `Peek`, it waits for the first byte unless the connection is `NonBlocking`.
    std::size_t PollReceive() override;
    std::size_t DiscardInput() override;
    /// Becomes readable when `PollReceive` has the first bytes to take; -1 when it has some, or that cannot be told.
    int InputDescriptor() const
    {
        return m_connected && m_rxCount == 0 && !m_socket.IsTlsActive() ? m_socket.Descriptor() : -1;
    }
    /// The number of received bytes that wait to be read, at most 1000.
    std::size_t Peek();
    /// 0 when the socket answers a query for its error.
    int GetSocketError() const;

    int ownerDevice = -1; ///< Index of the device that owns this connection.

private:
    void BeginConnect(const QString& host, int port, OpenFlags flags);
    void TakeProgress(platform::ConnectProgress progress);
    std::size_t Counted(std::optional<std::size_t> transferred);
    std::chrono::milliseconds Limit() const;
    std::chrono::milliseconds PollLimit() const;

    platform::TcpSocket m_socket;
    platform::TlsOptions m_tlsOptions;
    std::atomic<bool> m_nonBlocking = false;
    QString m_awaitedHost; ///< The connect waits for the address of this name.
    std::atomic<bool> m_connected = false;
    std::atomic<bool> m_connecting = false;
    // In precise seconds.
    double m_connectStart = 0;
    std::atomic<double> m_lastReceiveTime = 0;
    QString m_host;
    int m_port = 0;
};
