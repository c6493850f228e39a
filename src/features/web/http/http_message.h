#pragma once

// The requests that the web server understands, and its answers. Any thread.

#include "platform/file.h"

#include <QByteArray>
#include <QString>

#include <functional>
#include <memory>
#include <optional>

inline constexpr int WebTraceCategory = 3000;
inline constexpr int WebErrorTraceCategory = 3004;

struct HttpRequest {
    enum class Method {
        Get,
        Post
    };

    Method method = Method::Get;
    QString path;     ///< without the leading '/' and the query; decoded for a GET only
    QByteArray query; ///< as it was sent: the items between its '&' are decoded one by one
    bool keepAlive = false;
    int bodyLength = 0; ///< of a POST; 0 also when more is announced than the server takes
    QByteArray head;
    QByteArray body;
    QString client; ///< its dotted address
    bool secure = false;
    /// Whether the client has left without waiting for the answer.
    std::function<bool()> isGivenUp = [] { return false; };
};

/// With the empty line; nothing while that has yet to come.
std::optional<qsizetype> FindHeadLength(const QByteArray& received);
/// Nothing for a bad request line, an unknown method, and a body whose length is not announced.
std::optional<HttpRequest> ParseRequestHead(const QByteArray& head);
/// The rest of the first line with that name, which is given in lower case.
QByteArray FindHeaderLine(const QByteArray& head, const QByteArray& name);

/// Whether a page of another site has made the browser send this. With the session of somebody who has logged in it
/// cannot have, since the browser sends that session's cookie to nobody else's requests.
bool IsFromOtherSite(const QByteArray& head, bool hasLogin);

/// Browsers send UTF-8; what is not valid as such is taken to be in the code page.
QString FromBrowserText(const QByteArray& bytes);
/// Replaces each `mark` that has two hexadecimal digits behind it by that byte.
QByteArray DecodeHexEscapes(const QByteArray& text, char mark);

enum class HttpStatus {
    Ok,
    NoResponse,
    Moved,
    BadRequest,
    Forbidden,
    NotFound,
    Timeout,
    Abandoned, ///< the connection is closed without a word
};

/// Read while it is sent, since many browsers may want one that is larger than the memory.
struct HttpFile {
    platform::File file;
    std::int64_t length = 0;
};

struct HttpAnswer {
    HttpStatus status = HttpStatus::Ok;
    QByteArray body = {};
    QByteArray lines = {};               ///< further lines of the head, each with its end
    QByteArray contentType = {};         ///< none when empty
    std::shared_ptr<HttpFile> file = {}; ///< in place of the body
};

QByteArray FormatAnswerHead(const HttpAnswer& answer, bool closing);

enum class TargetForm {
    Path, ///< every character stands for itself
    Url,  ///< may have a query and escapes of its own
};

/// Sends the browser to a page of this server, or with "page.same" leaves it where it is.
HttpAnswer BuildCommandAnswer(const QString& target, TargetForm form);

/// For traces: without cookies, credentials and the login form's password.
QString MaskSecrets(const QByteArray& text);
/// In the web server's category, masked.
void TraceWeb(const QString& module, const QByteArray& text);
