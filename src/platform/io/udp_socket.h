#pragma once

#include <QByteArray>
#include <QString>

#include <chrono>
#include <optional>

namespace platform {

struct Datagram {
    QByteArray data;
    QString address;
    int port = 0;
};

/// An IPv4 datagram socket that may broadcast. Any thread, one at a time.
class UdpSocket {
public:
    UdpSocket();
    UdpSocket(const UdpSocket&) = delete;
    UdpSocket& operator=(const UdpSocket&) = delete;
    ~UdpSocket();

    /// Only needed to receive at a known place. An empty address means every interface, port 0 any free port.
    bool Bind(const QString& address, int port);
    int Port() const;
    bool Send(const QString& address, int port, QByteArrayView data);
    std::optional<Datagram> Receive(std::chrono::milliseconds limit);

private:
    int m_fd;
};

} // namespace platform
