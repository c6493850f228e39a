#pragma once

#include "platform/io/tcp_socket.h"

#include <QByteArray>

/// One connection of a logger or a gateway, which posts a report and takes the answer with it. The server's thread.
class RMSPushConnection {
public:
    explicit RMSPushConnection(platform::TcpSocket socket);

    /// Takes what has arrived and answers a complete request. It does not wait. False once the connection has ended.
    bool Serve();

private:
    void TakeRequest();
    void AnswerPost(const QByteArray& head);
    void Refuse(const char* status);
    void Send(const QByteArray& reply);
    void Trace(int category, const QByteArray& text, const char* what = "") const;

    platform::TcpSocket m_socket;
    QByteArray m_received;
    double m_lastData;
    bool m_isEnding = false; ///< All is said; the peer is to close.
};

/// The body of the reply to a posted report, with what it tells passed on to `TheRMSReports`; nothing when the report
/// is too short.
std::optional<QByteArray> AnswerRMSReport(const QByteArray& path, const QByteArray& body);
