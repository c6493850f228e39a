#pragma once

#include <QByteArray>

#include <optional>

struct HttpReply {
    /// The unpacked body; the chunks of a plain one are lines, unless they end inside a number. Empty for an error, a
    /// redirection, "no content" and a body that cannot be unpacked. Else, without a body of known length it is the
    /// header block.
    QByteArray content = {};
    bool isBody = false;
    /// The received bytes that are used up. None for a body of announced length, which further lines may read again.
    qsizetype consumed = 0;
    bool closesConnection = false;
};

enum class HttpConnection {
    Open,
    Ended ///< No more bytes come.
};

/// The reply at the start of the bytes; nothing while it is incomplete. Any thread.
/// A body of unannounced length ends with the connection.
std::optional<HttpReply> ParseHttpReply(QByteArrayView received, HttpConnection connection = HttpConnection::Open);
