#include "drivers/universal/http_reply.h"

#include "common/compression/inflate.h"
#include "common/numbers/number_scanner.h"

#include <QRegularExpression>

namespace {

constexpr QByteArrayView LineEnd = "\r\n";
constexpr QByteArrayView BlankLine = "\r\n\r\n";
constexpr int NoContentStatus = 204;
constexpr int ResetContentStatus = 205;
constexpr int FirstRedirectionStatus = 300;
constexpr qsizetype MaxUnpackedSize = 10'000'000;

/// The header block in upper case.
class Headers {
public:
    explicit Headers(QByteArrayView block) : m_block(block.toByteArray().toUpper()) {}

    std::optional<QByteArray> Find(const char* name) const
    {
        const QByteArray key = QByteArray("\n").append(name).append(':');
        const qsizetype keyAt = m_block.indexOf(key);
        if (keyAt < 0)
            return std::nullopt;
        const qsizetype start = keyAt + key.size();
        return m_block.mid(start, m_block.indexOf('\n', start) - start);
    }

    bool Says(const char* name, const char* word) const { return Find(name).value_or(QByteArray()).contains(word); }
    bool IsPacked() const { return Says("CONTENT-ENCODING", "GZIP") || Says("CONTENT-ENCODING", "DEFLATE"); }

    /// An error, a redirection or "no content": whatever numbers it has are no readings.
    bool BringsNoValues() const
    {
        const int status = LeadingInt(m_block.mid(m_block.indexOf(' ') + 1));
        return status >= FirstRedirectionStatus || status == NoContentStatus || status == ResetContentStatus;
    }

    bool ClosesConnection() const
    {
        return Says("CONNECTION", "CLOSE") || (m_block.startsWith("HTTP/1.0") && !Says("CONNECTION", "KEEP-ALIVE"));
    }

private:
    QByteArray m_block;
};

/// Returns how many bytes the chunks take up; nothing while the last has not come.
std::optional<qsizetype> SplitChunks(QByteArrayView chunks, QByteArrayList& parts)
{
    for (qsizetype at = 0;;) {
        const qsizetype sizeEnd = chunks.indexOf(LineEnd, at);
        if (sizeEnd < 0)
            return std::nullopt;
        const std::int64_t size = NumberScanner(chunks.sliced(at, sizeEnd - at)).ReadHexInteger().value_or(-1);
        if (size == 0) {
            const qsizetype blankLine = chunks.indexOf(BlankLine, sizeEnd);
            return blankLine < 0 ? std::nullopt : std::optional(blankLine + BlankLine.size());
        }
        at = sizeEnd + LineEnd.size();
        if (size < 0 || size > chunks.size() - at - LineEnd.size())
            return std::nullopt;
        parts += chunks.sliced(at, size).toByteArray();
        at += size + LineEnd.size();
    }
}

/// For each place in the text, its end included: whether a decimal number goes on across it.
std::vector<bool> FindPlacesInsideNumbers(const QByteArray& text)
{
    static const QRegularExpression number(R"([-+]?(\d+\.?\d*|\.\d+)([eE][-+]?\d+)?)");
    std::vector<bool> inside(text.size() + 1);
    for (const QRegularExpressionMatch& match : number.globalMatch(QString::fromLatin1(text)))
        std::fill(inside.begin() + match.capturedStart() + 1, inside.begin() + match.capturedEnd(), true);
    return inside;
}

/// Users' positions count a line feed behind each chunk. Inside a number it would make a different, valid number.
QByteArray JoinAsLines(const QByteArrayList& chunks)
{
    const std::vector<bool> insideNumber = FindPlacesInsideNumbers(chunks.join());
    QByteArray lines;
    qsizetype place = 0;
    for (const QByteArray& chunk : chunks) {
        lines += chunk;
        place += chunk.size();
        if (!chunk.endsWith('\n') && !insideNumber[place])
            lines += '\n';
    }
    return lines;
}

HttpReply MakeBodyReply(const Headers& headers, QByteArray body, qsizetype consumed)
{
    if (headers.BringsNoValues())
        body.clear();
    else if (headers.IsPacked())
        body = Inflate(body, MaxUnpackedSize).value_or(QByteArray());
    return {body, true, consumed, headers.ClosesConnection()};
}

} // namespace

std::optional<HttpReply> ParseHttpReply(QByteArrayView received, HttpConnection connection)
{
    const qsizetype blankLine = received.indexOf(BlankLine);
    if (blankLine < 0)
        return std::nullopt;
    const qsizetype headSize = blankLine + BlankLine.size();
    const Headers headers(received.first(headSize));
    const QByteArrayView rest = received.sliced(headSize);

    const std::optional<QByteArray> transferEncoding = headers.Find("TRANSFER-ENCODING");
    if (transferEncoding && transferEncoding->contains("CHUNKED")) {
        QByteArrayList chunks;
        const std::optional<qsizetype> size = SplitChunks(rest, chunks);
        if (!size)
            return std::nullopt;
        return MakeBodyReply(headers, headers.IsPacked() ? chunks.join() : JoinAsLines(chunks), headSize + *size);
    }

    const std::optional<QByteArray> announcedLength = headers.Find("CONTENT-LENGTH");
    const int length = LeadingInt(announcedLength.value_or(QByteArray()));
    if (length < 0 || length > rest.size())
        return std::nullopt;
    if (length > 0 && !transferEncoding)
        return MakeBodyReply(headers, rest.first(length).toByteArray(), 0);
    if (headers.BringsNoValues())
        return MakeBodyReply(headers, {}, 0);
    const bool endsWithConnection = !announcedLength && !headers.Says("CONNECTION", "KEEP-ALIVE");
    if (endsWithConnection && connection == HttpConnection::Open)
        return std::nullopt;
    if (endsWithConnection && !rest.isEmpty()) {
        HttpReply reply = MakeBodyReply(headers, rest.toByteArray(), 0);
        reply.closesConnection = true;
        return reply;
    }
    return HttpReply{received.first(headSize + length).toByteArray(), false, headSize + length,
                     headers.ClosesConnection()};
}
