#include "features/cloud/cloud_connection.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/crc16.h"
#include "common/numbers/number_scanner.h"
#include "engine/settings/startup/startup_settings.h"

#include <QRegularExpression>

namespace {

constexpr int HttpPort = 80;
constexpr int HttpsPort = 443;
constexpr float AnswerSeconds = 20;
constexpr int LongestLine = 10000;
constexpr int LongestHead = 10 * LongestLine;
constexpr qint64 LongestBody = 100 * LongestLine;

QByteArrayList HeaderValues(const QByteArray& head, const QByteArray& name)
{
    QByteArrayList values;
    for (const QByteArray& line : head.split('\n')) {
        if (line.left(name.size()).compare(name, Qt::CaseInsensitive) == 0)
            values += line.sliced(name.size()).trimmed();
    }
    return values;
}

QByteArray HeaderValue(const QByteArray& head, const QByteArray& name)
{
    return HeaderValues(head, name).value(0);
}

QByteArray Before(const QByteArray& text, char separator)
{
    return text.split(separator).first();
}

QByteArray FindSessionId(const QByteArray& head)
{
    static const QRegularExpression session(R"(ASP\.NET_SessionId[^=\r\n]*=([^;\r\n]*))",
                                            QRegularExpression::CaseInsensitiveOption);
    return session.match(QString::fromLatin1(head)).captured(1).toLatin1();
}

/// Only what the service's form decoding would change.
QByteArray FormValue(const QString& text)
{
    return text.toUtf8().replace('%', "%25").replace('&', "%26").replace('+', "%2B");
}

void TraceExchange(const QByteArray& bytes)
{
    static const QRegularExpression secret(R"((cookie:|userid=|password=)[^\r\n]*)",
                                           QRegularExpression::CaseInsensitiveOption);
    if (TraceLevel() != TraceLevelOff)
        WriteTrace(QString::fromUtf8(bytes).replace(secret, "\\1***"));
}

} // namespace

CloudAddress ParseCloudUrl(const QString& url)
{
    QString rest = url.trimmed().toUpper();
    const bool tls = rest.startsWith("HTTPS://");
    if (tls || rest.startsWith("HTTP://"))
        rest = rest.section("://", 1);
    const QString authority = rest.section(u'/', 0, 0);
    const int usualPort = tls ? HttpsPort : HttpPort;
    return {.tls = tls,
            .host = authority.section(u':', 0, 0),
            .port = authority.contains(u':') ? LeadingInt(authority.section(u':', 1)) : usualPort,
            .loginPath = u'/' + rest.section(u'/', 1)};
}

bool CloudConnection::Login(const QString& url, const std::stop_token& stop)
{
    if (m_loggedIn)
        return true;
    m_address = ParseCloudUrl(url);
    m_stop = stop;
    const std::stop_callback wake(m_stop, [this] { m_net.Interrupt(); });
    // After the stop there is no connection yet that it could interrupt.
    m_loggedIn = !m_stop.stop_requested() && Connect() && OpenSession();
    if (!m_loggedIn)
        Disconnect();
    return m_loggedIn;
}

bool CloudConnection::Upload(const QString& message)
{
    if (m_loggedIn && Before(Post(m_dataPath, "data=" + FormValue(message)), '\n').toLower().contains("302 found"))
        return true;
    Disconnect();
    return false;
}

void CloudConnection::Disconnect()
{
    m_net.Close();
    m_loggedIn = false;
}

bool CloudConnection::Connect()
{
    m_net.SetTimeout(AnswerSeconds);
    m_net.SetTlsOptions({.serverName = m_address.host.toLower(), .verify = true, .trustedCertificateFile = {}});
    const OpenFlags flags = m_address.tls ? OpenFlags(OpenFlag::Tls) : OpenFlags();
    if (!m_address.host.isEmpty() && m_net.Connect(m_address.host, m_address.port, flags) == ConnectResult::Connected)
        return true;
    WriteTrace(Format("No connection to %s:%d %s", m_address.host, m_address.port, m_net.TlsError()), "Cloud");
    return false;
}

bool CloudConnection::OpenSession()
{
    m_cookies.clear();
    const QByteArray form = Before(HeaderValue(Get(m_address.loginPath.toUtf8()), "Location:"), '?');
    if (form.isEmpty())
        return false;
    const QByteArray page = Get(form);
    CollectCookies(page);
    const QByteArray sessionId = FindSessionId(page);
    if (sessionId.isEmpty())
        return false;

    const QByteArray answer =
        Post(form, FormatBytes("username=#_ZELKData_#&userid=%d&password=", ComputeCrc16(sessionId)) +
                       FormValue(Startup()->cloudPassword));
    CollectCookies(answer);
    m_dataPath = HeaderValue(answer, "Location:");
    return m_dataPath.toLower().contains("zelkdata") && !Get(m_dataPath).isEmpty();
}

QByteArray CloudConnection::Exchange(const char* method, const QByteArray& path, const QByteArray& form)
{
    QByteArray request =
        method + (' ' + path) +
        FormatBytes(" HTTP/1.1\r\nHost: %s:%d\r\nConnection: keep-alive\r\n", m_address.host, m_address.port);
    if (!m_cookies.isEmpty())
        request += "Cookie: " + m_cookies.join("; ") + "\r\n";
    if (!form.isEmpty())
        request +=
            FormatBytes("Content-Type: application/x-www-form-urlencoded\r\nContent-Length: %d\r\n", form.size());
    request += "\r\n" + form;
    TraceExchange(request);
    const std::stop_callback wake(m_stop, [this] { m_net.Interrupt(); });
    return m_net.Write(request) ? ReceiveAnswer() : QByteArray();
}

QByteArray CloudConnection::ReceiveAnswer()
{
    QByteArray head;
    while (!head.endsWith("\r\n\r\n") && head.size() < LongestHead) {
        const std::optional<QByteArray> line = m_net.ReadLine(LongestLine);
        if (!line)
            break;
        head += *line;
    }
    TraceExchange(head);
    // What comes late would pass for the answer to the next request.
    if (!head.endsWith("\r\n\r\n") || !SkipBody(head))
        m_net.Interrupt();
    return head;
}

bool CloudConnection::SkipBody(const QByteArray& head)
{
    if (!HeaderValue(head, "Transfer-Encoding:").toLower().contains("chunked"))
        return SkipBytes(HeaderValue(head, "Content-Length:").toLongLong());
    constexpr int Hexadecimal = 16;
    for (qint64 total = 0; total <= LongestBody;) {
        bool valid = false;
        const int size = Before(m_net.ReadLine(LongestLine).value_or(""), ';').trimmed().toInt(&valid, Hexadecimal);
        if (!valid || !SkipBytes(size) || !m_net.ReadLine(LongestLine))
            return false;
        if (size == 0)
            return true;
        total += size;
    }
    return false;
}

bool CloudConnection::SkipBytes(qint64 count)
{
    if (count < 0 || count > LongestBody)
        return false;
    std::array<std::uint8_t, LongestLine> scratch;
    for (; count > 0; count -= LongestLine) {
        const std::span piece(scratch.data(), static_cast<std::size_t>(std::min<qint64>(count, LongestLine)));
        if (m_net.ReadExact(piece) != piece.size())
            return false;
    }
    return true;
}

void CloudConnection::CollectCookies(const QByteArray& head)
{
    for (const QByteArray& value : HeaderValues(head, "Set-Cookie:")) {
        if (const QByteArray cookie = Before(value, ';'); !m_cookies.contains(cookie))
            m_cookies += cookie;
    }
}
