#include "drivers/rms/rms_push_connection.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "drivers/rms/rms_reports.h"
#include "platform/code_page.h"

#include <QtEndian>

#include <array>

using namespace std::chrono_literals;

namespace {

constexpr int TrafficTrace = 3000;
constexpr int ErrorTrace = 3004;

constexpr qsizetype LongestHead = 9999;
constexpr int LongestBody = 9999;
constexpr double SilenceLimit = 2;
constexpr auto SendLimit = 10ms;

constexpr char BadRequest[] = "HTTP/1.0 400 Bad Request\r\nServer: ZELK\r\n";
constexpr char Timeout[] = "HTTP/1.0 408 Request Timeout\r\nServer: ZELK\r\n";
constexpr char LengthKey[] = "content-length:";

constexpr int SerialSize = 4;

// Of a logger's question for its orders.
constexpr int CommandPosition = 4;
constexpr char StartCommand = static_cast<char>(0xC0);
constexpr char OrdersMark = 2;
constexpr int OrdersSize = 17;
constexpr int OrdersTail = 5;
constexpr int RetrySeconds = 30;

// Of a logger's report.
constexpr int ReportSerialPosition = 1;
constexpr int ReportBatteryPosition = 10;

// Of a gateway's report: records of a head and an entry for each quantity.
constexpr int FirstProbePosition = 5;
constexpr int ProbeHeadSize = 20;
constexpr int ProbeAddressPosition = 5;
constexpr int ProbeBatteryPosition = 14;
constexpr int ProbeCountPosition = 19;
constexpr int ProbeEntrySize = 6;

/// Behind the blank line; 0 until that has arrived. The body may hold such bytes too.
qsizetype FindHeadSize(const QByteArray& received)
{
    qsizetype size = 0;
    for (const QByteArrayView end : {QByteArrayView("\n\n"), QByteArrayView("\r\n\r\n")}) {
        const qsizetype place = received.indexOf(end);
        if (place >= 0 && (size == 0 || place + end.size() < size))
            size = place + end.size();
    }
    return size;
}

QByteArray UpTo(const QByteArray& text, const char* ends)
{
    return text.first(std::ranges::find_first_of(text, QByteArrayView(ends)) - text.begin());
}

int ByteAt(const QByteArray& body, qsizetype position)
{
    return static_cast<std::uint8_t>(body[position]);
}

QString SerialNumberAt(const QByteArray& body, qsizetype position)
{
    return QString::number(qFromLittleEndian<quint32>(body.constData() + position));
}

QByteArray PresentTime()
{
    QByteArray time(sizeof(quint32), '\0');
    qToLittleEndian(static_cast<quint32>(GetTimeSecondsUtc()), time.data());
    return time;
}

std::optional<QByteArray> GiveOrders(const QByteArray& body)
{
    if (body.size() <= CommandPosition)
        return std::nullopt;
    const std::optional<RMSReports::Orders> orders = TheRMSReports().OrdersFor(SerialNumberAt(body, 0));
    // A logger that is not ours gets back what it sent.
    if (!orders)
        return body + '\0';
    const char command = body[CommandPosition];
    QByteArray reply(OrdersSize, '\0');
    reply[0] = OrdersMark;
    reply[1] = command;
    qToLittleEndian(static_cast<qint32>(orders->sampleInterval), reply.data() + 2);
    reply.replace(6, SerialSize, PresentTime());
    reply[12] = static_cast<char>(command == StartCommand || !orders->onlineActive);
    qToLittleEndian(static_cast<quint16>(RetrySeconds), reply.data() + 13);
    return command == StartCommand ? reply + QByteArray(OrdersTail, 1) : reply;
}

std::optional<QByteArray> TakeLoggerReport(const QByteArray& body)
{
    if (body.size() <= ReportBatteryPosition)
        return std::nullopt;
    TheRMSReports().NoteBattery(SerialNumberAt(body, ReportSerialPosition), ByteAt(body, ReportBatteryPosition));
    return PresentTime();
}

std::optional<QByteArray> TakeGatewayReport(const QByteArray& body)
{
    if (body.size() < FirstProbePosition)
        return std::nullopt;
    const QString gateway = SerialNumberAt(body, 0);
    qsizetype end = 0;
    for (qsizetype start = FirstProbePosition; start + ProbeHeadSize <= body.size(); start = end) {
        const int count = ByteAt(body, start + ProbeCountPosition);
        end = start + ProbeHeadSize + static_cast<qsizetype>(count) * ProbeEntrySize;
        if (end > body.size())
            break;
        GWDeviceInfo probe{.address = FromCodePage(body.mid(start + ProbeAddressPosition, 1)),
                           .quantities = {RMSBattery}};
        // It becomes a line of the configuration file and a part of names.
        if (!probe.address[0].isPrint() || probe.address[0].isSpace())
            continue;
        for (int entry = 0; entry < std::min(count, MostRMSQuantities - 1); ++entry)
            probe.quantities.push_back(ByteAt(body, start + ProbeHeadSize + entry * ProbeEntrySize));
        TheRMSReports().NoteProbe(gateway, probe, ByteAt(body, start + ProbeBatteryPosition));
    }
    return PresentTime();
}

} // namespace

std::optional<QByteArray> AnswerRMSReport(const QByteArray& path, const QByteArray& body)
{
    const QByteArray name = path.toUpper();
    if (name.contains("/REQUESTCOMMAND"))
        return GiveOrders(body);
    if (name.contains("/UPDATEMEASUREMENT"))
        return TakeLoggerReport(body);
    if (name.contains("/UPDATEGATEWAYCHUNKED2"))
        return TakeGatewayReport(body);
    return body + '\0';
}

RMSPushConnection::RMSPushConnection(platform::TcpSocket socket)
    : m_socket(std::move(socket)), m_lastData(GetPerformanceSeconds())
{
    if (IsTraceCategoryOn(TrafficTrace))
        TraceCategory(TrafficTrace, Format("RMS Remote access %s:%d", m_socket.PeerAddress(), m_socket.PeerPort()));
}

bool RMSPushConnection::Serve()
{
    std::array<std::uint8_t, 2000> buffer;
    const std::optional<std::size_t> count = m_socket.Read(buffer, 0ms);
    if (!count)
        return false;
    const bool isSilent = GetPerformanceSeconds() - m_lastData > SilenceLimit;
    if (m_isEnding)
        return !isSilent;
    if (*count > 0) {
        m_received.append(reinterpret_cast<const char*>(buffer.data()), static_cast<qsizetype>(*count));
        m_lastData = GetPerformanceSeconds();
        TakeRequest();
    } else if (isSilent) {
        Trace(ErrorTrace, m_received);
        Refuse(Timeout);
    }
    return true;
}

void RMSPushConnection::TakeRequest()
{
    const qsizetype headSize = FindHeadSize(m_received);
    if (headSize > LongestHead || (headSize == 0 && m_received.size() >= LongestHead)) {
        Trace(ErrorTrace, m_received, "WS ERR4");
        return Send({});
    }
    if (headSize == 0)
        return;
    const QByteArray head = m_received.first(headSize);
    const QByteArray line = UpTo(head, "\r\n");
    const QByteArray method = UpTo(line, " ");
    if (method == line || method == "GET" || line.indexOf("HTTP/") < 1) {
        Trace(TrafficTrace, head);
        return Refuse(BadRequest);
    }
    if (method == "POST")
        return AnswerPost(head);
    Trace(TrafficTrace, head);
    m_received.clear();
    if (!head.toLower().contains("connection: keep-alive"))
        Send({});
}

void RMSPushConnection::AnswerPost(const QByteArray& head)
{
    const qsizetype key = head.toLower().indexOf(LengthKey);
    const int length = key < 0 ? 0 : LeadingInt(head.sliced(key + qstrlen(LengthKey)).trimmed());
    if (length < 1 || length > LongestBody)
        return Refuse(BadRequest);
    if (m_received.size() < head.size() + length)
        return;
    const QByteArray body = m_received.mid(head.size(), length);
    Trace(TrafficTrace, head);
    Trace(TrafficTrace, body, "WS POST DATA");
    const QByteArray path = UpTo(head.sliced(qstrlen("POST /")), " \r\n");
    if (!path.contains("ZELKRMS"))
        return Send({});
    const std::optional<QByteArray> reply = AnswerRMSReport('/' + path, body);
    if (!reply)
        return Refuse(BadRequest);
    const QByteArray replyHead =
        FormatBytes("HTTP/1.1 200 OK\r\nServer: ZELK\r\nConnection: close\r\nContent-Length: %d\r\n\r\n",
                    static_cast<int>(reply->size()));
    Trace(TrafficTrace, replyHead, "WS send header");
    Send(replyHead + *reply);
}

void RMSPushConnection::Refuse(const char* status)
{
    Send(status);
}

/// The last that is sent, if anything. The peer then has a moment to take it and to close.
void RMSPushConnection::Send(const QByteArray& reply)
{
    if (!reply.isEmpty())
        m_socket.Write(reply, SendLimit);
    m_socket.ShutdownSending();
    m_received.clear();
    m_lastData = GetPerformanceSeconds();
    m_isEnding = true;
}

void RMSPushConnection::Trace(int category, const QByteArray& text, const char* what) const
{
    if (IsTraceCategoryOn(category))
        TraceCategory(category, FromCodePage(text),
                      *what != '\0' ? QString(what)
                                    : Format("WS: %s-%d", m_socket.PeerAddress(), m_socket.Descriptor()));
}
