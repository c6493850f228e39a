#include "features/alarms/actions/mime_message.h"

#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/strings/characters.h"

#include <QUrl>

#include <algorithm>

namespace {

/// Every part is in Base64, which has no '-' or '_', so no content can look like the boundary.
constexpr char Boundary[] = "=_ZELK_next_part";
constexpr int Base64LineLength = 76;
/// Characters of up to three bytes each, so that an encoded word stays within its 75 characters.
constexpr int EncodedWordCharacters = 12;

bool IsPlainAscii(const QString& text)
{
    return std::ranges::all_of(text, [](QChar c) { return c.unicode() >= ' ' && c.unicode() <= '~'; });
}

QByteArray EncodeHeaderText(const QString& text)
{
    if (IsPlainAscii(text))
        return text.toLatin1();
    QByteArrayList words;
    for (qsizetype start = 0; start < text.size();) {
        QString piece = text.mid(start, EncodedWordCharacters);
        if (piece.size() > 1 && piece.back().isHighSurrogate())
            piece.chop(1);
        words.append("=?utf-8?B?" + piece.toUtf8().toBase64() + "?=");
        start += piece.size();
    }
    return words.join("\r\n ");
}

QByteArray FileNameParameter(const QString& name)
{
    if (IsPlainAscii(name) && !name.contains('"'))
        return "filename=\"" + name.toLatin1() + '"';
    return "filename*=utf-8''" + QUrl::toPercentEncoding(name);
}

QByteArray AddressList(QString addresses)
{
    QStringList list;
    for (const QString& address : addresses.replace(';', ',').split(',')) {
        if (!address.trimmed().isEmpty())
            list.append('<' + address.trimmed() + '>');
    }
    return BlankControlChars(list.join(',')).toUtf8();
}

QByteArray MakePart(const QByteArray& headerLines, const QByteArray& content)
{
    QByteArray part = headerLines + "Content-Transfer-Encoding: base64\r\n\r\n";
    const QByteArray encoded = content.toBase64();
    for (qsizetype start = 0; start < encoded.size(); start += Base64LineLength)
        part.append(encoded.mid(start, Base64LineLength)).append("\r\n");
    return part;
}

} // namespace

bool CMIMEMessage::AddFilePart(const QString& path)
{
    File file = OpenFileShared(path, OpenMode::Read);
    const std::optional<QByteArray> content = file ? file.ReadAll() : std::nullopt;
    if (!content)
        return false;
    m_fileParts.push_back(MakePart("Content-Type: application/octet-stream\r\nContent-Disposition: attachment; " +
                                       FileNameParameter(GetFileNameOfPath(path)) + "\r\n",
                                   *content));
    return true;
}

PreparedMail CMIMEMessage::Compose() const
{
    PreparedMail mail;
    mail.header = "Date: " + MailDateText().toLatin1() + "\r\nFrom: " + AddressList(sender) +
                  "\r\nTo: " + AddressList(recipients) +
                  "\r\nSubject: " + EncodeHeaderText(BlankControlChars(subject)) +
                  "\r\nPriority: Urgent\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=\"" + Boundary +
                  "\"\r\n\r\n";

    const QByteArray delimiter = QByteArray("--") + Boundary;
    const QByteArray subtype = format == MailFormat::Html ? "html" : "plain";
    mail.body = delimiter + "\r\n" + MakePart("Content-Type: text/" + subtype + "; charset=utf-8\r\n", body.toUtf8());
    for (const QByteArray& part : m_fileParts)
        mail.body += delimiter + "\r\n" + part;
    mail.body += delimiter + "--";
    return mail;
}
