#include "features/web/http/http_connection.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/time/clock.h"

#include <array>

namespace {

constexpr qsizetype LongestHead = 99999;
constexpr std::size_t ReadSize = 8192;
/// Of a file that is sent.
constexpr std::int64_t PieceSize = 256 * 1024;
/// How soon a waiting connection notices that the server stops.
constexpr std::chrono::milliseconds ReadSlice{100};
/// A client that leaves after more silence than this is told that its time was up.
constexpr double IdleSeconds = 2;
constexpr double BodySeconds = 2;
constexpr double ClosingSeconds = 2;

void TraceReceiveError(const char* mark, const QByteArray& received)
{
    if (IsTraceCategoryOn(WebErrorTraceCategory))
        TraceCategory(WebErrorTraceCategory, MaskSecrets(received), mark);
}

} // namespace

WSConnectionInfo::WSConnectionInfo(const HttpService& service, platform::TcpSocket socket,
                                   std::shared_ptr<const platform::TlsIdentity> identity)
    : m_service(service), m_socket(std::move(socket)), m_identity(std::move(identity)),
      m_client(m_socket.PeerAddress()), m_number(m_socket.Descriptor()), m_waitingSince(GetPerformanceSeconds()),
      m_thread([this] { WebServerConnectionThread(); })
{
}

std::optional<double> WSConnectionInfo::WaitingSince() const
{
    return m_working || m_interrupted ? std::nullopt : std::optional(m_waitingSince.load());
}

void WSConnectionInfo::Interrupt()
{
    m_interrupted = true;
    m_socket.Interrupt();
}

void WSConnectionInfo::WebServerConnectionThread()
{
    TraceWeb(QString::number(m_number), "New WebServer Connection");
    Guarded("WebServerConnectionThread", [this] {
        if (m_identity && !m_socket.AcceptTls(*m_identity, m_service.patience))
            return;
        while (m_service.state == WS_STATE_RUNNING && ServeRequest()) {
        }
        CloseSocketGracefully();
    });
    TraceWeb("Close socket", QByteArray::number(m_number));
    m_ended = true;
}

bool WSConnectionInfo::ServeRequest()
{
    const std::optional<qsizetype> headLength = ReceiveHead();
    if (!headLength)
        return false;
    const QByteArray head = m_received.first(*headLength);
    TraceWeb(Format("WS: %s-%d", m_client, m_number), head);
    std::optional<HttpRequest> request = ParseRequestHead(head);
    if (!request) {
        WSSend({HttpStatus::BadRequest}, true);
        return false;
    }
    request->client = m_client;
    request->secure = m_identity != nullptr;
    if (!ReceiveBody(*request, *headLength)) {
        WSSend({HttpStatus::Timeout}, true);
        return false;
    }

    request->isGivenUp = [this] {
        std::uint8_t next = 0;
        return !m_socket.Peek({&next, 1}, std::chrono::milliseconds(0));
    };
    m_working = true;
    const HttpAnswer answer = m_service.handler(*request);
    m_waitingSince = GetPerformanceSeconds();
    m_working = false;
    const bool closing = !request->keepAlive || answer.status != HttpStatus::Ok;
    return answer.status != HttpStatus::Abandoned && WSSend(answer, closing) && !closing;
}

std::optional<qsizetype> WSConnectionInfo::ReceiveHead()
{
    m_received.clear();
    double lastBytes = GetPerformanceSeconds();
    const double end = lastBytes + std::chrono::duration<double>(m_service.patience).count();
    while (m_service.state == WS_STATE_RUNNING) {
        const Arrival arrival = WSReceive();
        const double now = GetPerformanceSeconds();
        if (arrival == Arrival::Bytes) {
            lastBytes = now;
            const std::optional<qsizetype> length = FindHeadLength(m_received);
            if (length.value_or(m_received.size()) >= LongestHead) {
                TraceReceiveError("WS ERR4", m_received);
                break;
            }
            if (length)
                return length;
        }
        if (arrival == Arrival::Closed && !m_received.isEmpty())
            TraceReceiveError("WS ERR2", m_received);
        if (now > end || (arrival == Arrival::Closed && now - lastBytes > IdleSeconds))
            WSSend({HttpStatus::Timeout}, true);
        if (now > end || arrival == Arrival::Closed)
            break;
    }
    return std::nullopt;
}

bool WSConnectionInfo::ReceiveBody(HttpRequest& request, qsizetype headLength)
{
    const double end = GetPerformanceSeconds() + BodySeconds;
    while (m_received.size() < headLength + request.bodyLength && WSReceive() != Arrival::Closed &&
           GetPerformanceSeconds() < end) {
    }
    request.body = m_received.mid(headLength, request.bodyLength);
    if (request.bodyLength > 0)
        TraceWeb("WS POST DATA", request.body);
    return request.body.size() == request.bodyLength;
}

WSConnectionInfo::Arrival WSConnectionInfo::WSReceive()
{
    std::array<std::uint8_t, ReadSize> buffer;
    const std::optional<std::size_t> count = m_socket.Read(buffer, ReadSlice);
    if (!count)
        return Arrival::Closed;
    m_received.append(QByteArrayView(buffer.data(), static_cast<qsizetype>(*count)));
    return *count > 0 ? Arrival::Bytes : Arrival::Nothing;
}

bool WSConnectionInfo::WSSend(const HttpAnswer& answer, bool closing)
{
    const QByteArray head = FormatAnswerHead(answer, closing);
    TraceWeb(Format("%d: WS send header", m_number), head);
    // The head goes with the first piece: a second write would wait for the acknowledgement of the first.
    QByteArray piece = head + answer.body;
    std::int64_t left = answer.file ? answer.file->length : 0;
    do {
        const QByteArray more = left > 0 ? answer.file->file.Read(std::min(left, PieceSize)) : QByteArray();
        // The file has been cut short.
        if (left > 0 && more.isEmpty())
            return false;
        piece += more;
        left -= more.size();
        if (m_socket.Write(piece, m_service.patience) != static_cast<std::size_t>(piece.size()))
            return false;
        piece.clear();
    } while (left > 0);
    return true;
}

/// Closing with unread input resets the connection, and the client may lose the answer.
void WSConnectionInfo::CloseSocketGracefully()
{
    m_socket.ShutdownSending();
    const double end = GetPerformanceSeconds() + ClosingSeconds;
    while (m_service.state == WS_STATE_RUNNING && GetPerformanceSeconds() < end && WSReceive() != Arrival::Closed)
        m_received.clear();
}
