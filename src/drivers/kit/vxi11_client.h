#pragma once

#include "platform/io/tcp_socket.h"

#include <QByteArray>

#include <deque>

/// A client of VXI-11, the network protocol behind "TCPIP::host::INSTR". The `Begin...` functions queue a call and
/// `Advance` works the queue off; none of them waits, so they suit a poll step. Any thread, one at a time.
class Vxi11Client {
public:
    static constexpr int PortMapperPort = 111;

    enum class Progress {
        Running,
        Done,
        Failed ///< A call was refused or timed out, and the rest is dropped. `IsOpen` tells whether the link lives.
    };

    Vxi11Client() = default;
    Vxi11Client(const Vxi11Client&) = delete;
    Vxi11Client& operator=(const Vxi11Client&) = delete;
    ~Vxi11Client() { Close(); }

    /// In seconds, for each call.
    void SetTimeout(double seconds) { m_timeout = seconds; }
    /// Asks the port mapper at the dotted address for the instrument's port, connects and creates the link.
    void BeginOpen(const QString& address, const QByteArray& deviceName = "inst0");
    void BeginWrite(QByteArrayView message);
    /// Reads up to the end of a message, or `longest` bytes, into `Received`.
    void BeginRead(qsizetype longest);
    Progress Advance();
    /// What the last read has brought so far.
    const QByteArray& Received() const { return m_received; }
    /// Drops the queued calls and what was received. The reply to a call that is under way is never taken for another.
    /// An opening goes on.
    void Abandon();

    bool IsOpen() const { return m_link.has_value(); }
    /// Destroys the link, without waiting for the reply.
    void Close();

    // The same, waiting for the end: not on the measurement thread. `host` may be a name.
    bool Open(const QString& host, const QByteArray& deviceName = "inst0");
    bool Write(QByteArrayView message);
    std::optional<QByteArray> Read(qsizetype longest);

private:
    enum class Procedure : std::uint32_t {
        GetPort = 3,
        CreateLink = 10,
        DeviceWrite = 11,
        DeviceRead = 12,
        DestroyLink = 23,
    };

    struct Call {
        Procedure procedure;
        QByteArray data = {}; ///< The device's name, or what is still to be written.
        qsizetype longest = 0;
    };

    void Connect(int port);
    void Encode(const Call& call);
    Progress Transfer();
    std::optional<QByteArray> TakeMessage();
    Progress TakeReply(QByteArrayView message);
    Progress Break();
    bool Await();

    platform::TcpSocket m_socket;
    QString m_address;
    double m_timeout = 2;
    std::optional<std::uint32_t> m_link;
    qsizetype m_longestWrite = 0;

    std::deque<Call> m_calls;
    std::optional<double> m_callStart; ///< Of the first, once it is under way.
    std::uint32_t m_callNumber = 0;
    bool m_connecting = false;
    QByteArray m_outgoing;
    QByteArray m_incoming;
    QByteArray m_fragments;
    QByteArray m_received;
};
