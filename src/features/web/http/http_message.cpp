#include "features/web/http/http_message.h"

#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/system/utf8.h"

#include <QRegularExpression>

#include <cctype>

namespace {

constexpr int LongestBody = 9999;

QByteArray FirstLine(const QByteArray& text)
{
    return text.first(std::ranges::find_if(text, [](char c) { return c == '\r' || c == '\n'; }) - text.begin());
}

bool IsHexDigit(char character)
{
    return std::isxdigit(static_cast<unsigned char>(character)) != 0;
}

const char* StatusText(HttpStatus status)
{
    switch (status) {
    case HttpStatus::Ok:
        return "HTTP/1.1 200 OK\r\nServer: ZELK\r\n";
    case HttpStatus::NoResponse:
        return "HTTP/1.0 204 No Response\r\n";
    case HttpStatus::Moved:
        return "HTTP/1.0 302 Object Moved\r\n";
    case HttpStatus::Forbidden:
        return "HTTP/1.0 403 Forbidden\r\nServer: ZELK\r\n";
    case HttpStatus::NotFound:
        return "HTTP/1.0 404 Not Found\r\nServer: ZELK\r\n";
    case HttpStatus::Timeout:
        return "HTTP/1.0 408 Request Timeout\r\nServer: ZELK\r\n";
    case HttpStatus::BadRequest:
    case HttpStatus::Abandoned:
        break;
    }
    return "HTTP/1.0 400 Bad Request\r\nServer: ZELK\r\n";
}

} // namespace

std::optional<qsizetype> FindHeadLength(const QByteArray& received)
{
    std::optional<qsizetype> length;
    for (const QByteArrayView end : {QByteArrayView("\n\n"), QByteArrayView("\r\n\r\n")}) {
        if (const qsizetype place = received.indexOf(end); place >= 0)
            length = std::min(length.value_or(received.size()), place + end.size());
    }
    return length;
}

std::optional<HttpRequest> ParseRequestHead(const QByteArray& head)
{
    const QByteArray line = FirstLine(head);
    const qsizetype space = line.indexOf(' ');
    const qsizetype version = line.lastIndexOf("HTTP/");
    const QByteArray method = line.left(space);
    const qsizetype start = space + 2;
    if (space < 0 || version <= start || (method != "GET" && method != "POST"))
        return std::nullopt;
    // The body would pass for an empty one. Some proxies say the same of a GET, which has none.
    if (method == "POST" && !FindHeaderLine(head, "transfer-encoding").isEmpty())
        return std::nullopt;

    HttpRequest request;
    request.head = head;
    QByteArray target = line.sliced(start, version - 1 - start);
    if (method == "POST")
        target = target.left(target.indexOf(' ') < 0 ? target.size() : target.indexOf(' '));
    const qsizetype mark = target.indexOf('?');
    const QByteArray path = mark < 0 ? target : target.first(mark);
    request.query = target.mid(path.size() + 1);
    if (method == "GET") {
        request.path = FromBrowserText(DecodeHexEscapes(path, '%'));
        request.keepAlive = head.toLower().contains("connection: keep-alive");
    } else {
        request.method = HttpRequest::Method::Post;
        request.path = FromBrowserText(path);
        const int announced = LeadingInt(FindHeaderLine(head, "content-length"));
        request.bodyLength = announced > 0 && announced <= LongestBody ? announced : 0;
    }
    if (request.path.contains("-RELOAD.")) {
        TraceWeb(method, target);
        request.path.replace("-RELOAD.", ".");
    }
    return request;
}

QByteArray FindHeaderLine(const QByteArray& head, const QByteArray& name)
{
    const QByteArray start = '\n' + name + ':';
    const qsizetype place = head.toLower().indexOf(start);
    return place < 0 ? QByteArray() : FirstLine(head.sliced(place + start.size()));
}

bool IsFromOtherSite(const QByteArray& head, bool hasLogin)
{
    const QByteArray site = FindHeaderLine(head, "sec-fetch-site").trimmed().toLower();
    const QByteArray origin = FindHeaderLine(head, "origin").trimmed();
    const QByteArray host = FindHeaderLine(head, "host").trimmed();
    const qsizetype scheme = origin.indexOf("://");
    // A proxy may have put another host in, and without HTTPS browsers say nothing of the site.
    const bool isHostKnown = !hasLogin || !site.isEmpty();
    const bool isForeign =
        !origin.isEmpty() &&
        (scheme < 0 || (isHostKnown && origin.sliced(scheme + 3).compare(host, Qt::CaseInsensitive) != 0));
    return site == "cross-site" || (site != "same-origin" && isForeign);
}

QString FromBrowserText(const QByteArray& bytes)
{
    return DecodeEither(bytes);
}

QByteArray DecodeHexEscapes(const QByteArray& text, char mark)
{
    QByteArray decoded;
    for (qsizetype at = 0; at < text.size(); ++at) {
        if (text[at] == mark && at + 2 < text.size() && IsHexDigit(text[at + 1]) && IsHexDigit(text[at + 2])) {
            decoded += QByteArray::fromHex(text.sliced(at + 1, 2));
            at += 2;
        } else {
            decoded += text[at];
        }
    }
    return decoded;
}

QByteArray FormatAnswerHead(const HttpAnswer& answer, bool closing)
{
    QByteArray head = StatusText(answer.status) + answer.lines;
    if (closing)
        head += "Connection: close\r\n";
    if (!answer.contentType.isEmpty())
        head += "Content-Type: " + answer.contentType + '\n';
    const qint64 length = answer.file ? answer.file->length : answer.body.size();
    return head + "Content-Length: " + QByteArray::number(length) + "\r\n\r\n";
}

HttpAnswer BuildCommandAnswer(const QString& target, TargetForm form)
{
    if (target.compare("page.same", Qt::CaseInsensitive) == 0)
        return {HttpStatus::NoResponse};
    // Two slashes would name another host.
    static const QRegularExpression leadingSlashes("^/*");
    const QString path = QString(target).remove(leadingSlashes);
    QByteArray location = '/' + path.toUtf8().toPercentEncoding(form == TargetForm::Url ? "/?&=#:;,+@$" : "/");
    if (form == TargetForm::Url)
        location.replace("%25", "%");
    return {
        HttpStatus::Moved,
        "<head><title>Object moved</title></head>\r\n<body><h1>Object Moved</h1>This object may be found <a HREF=\"" +
            QByteArray(location).replace('&', "&amp;") + "\">here</a>.</body>",
        "Location: " + location + "\r\n"};
}

QString MaskSecrets(const QByteArray& text)
{
    static const QRegularExpression secret(R"((Cookie:|Authorization:)[^\r\n]*|(PASSWORD)[^&\r\n]*)",
                                           QRegularExpression::CaseInsensitiveOption);
    return FromBrowserText(text).replace(secret, R"(\1\2 ****)");
}

void TraceWeb(const QString& module, const QByteArray& text)
{
    if (IsTraceCategoryOn(WebTraceCategory))
        TraceCategory(WebTraceCategory, MaskSecrets(text), module);
}
