#include "drivers/universal/ad_command_text.h"

#include "common/strings/characters.h"
#include "common/strings/hex_text.h"

#include <algorithm>

namespace {

constexpr int WidestAddress = 100;
constexpr QLatin1String ValueMark("$$$");
constexpr QLatin1String ValueMarkWithDecimals("$$$.$");

constexpr char GetHeaders[] =
    " HTTP/1.1\r\nHost: %s\r\n"
    "User-Agent: Mozilla/5.0 (Windows NT 6.1; WOW64; Triden/7.0; rv:11.0) like Gecko\r\n"
    "Accept: text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8\r\n"
    "Accept-Language: de,en-US;q=0.7,en;q=0.3\r\nAccept-Encoding: gzip, deflate\r\nConnection: keep-alive\r\n\r\n";
constexpr char PostHeaders[] =
    " HTTP/1.1\r\nHost: %s:%d\r\nConnection: keep-alive\r\nContent-Length: %d\r\n"
    "User-Agent: Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) "
    "Chrome/140.0.0.0 Safari/537.36\r\n"
    "Accept: application/json, text/plain, */*\r\nContent-Type: application/json\r\n"
    "Origin: http://%s\r\nReferrer: http://%s/\r\n"
    "Accept-Encoding: gzip, deflate\r\nAccept-Language: de-DE,de;q=0.9,en-US;q=0.8,en;q=0.7\r\n\r\n";

/// What stands for the inside of a pair of brackets, if anything. Other brackets are the command's own, as those of a
/// list in a body that is posted.
std::optional<QByteArray> ExpandGroup(QByteArrayView inside, std::optional<int> station)
{
    // Stored commands may lack the letter or the width.
    const bool isStation = station && inside.startsWith('S') &&
                           (inside.size() == 1 || IsAsciiLetter(inside[1]) || IsAsciiDigit(inside[1]));
    const QByteArrayView number = inside.sliced(isStation ? std::min<qsizetype>(inside.size(), 2) : 0);
    if (!std::ranges::all_of(number, IsAsciiDigit) || (number.isEmpty() && !isStation))
        return std::nullopt;
    if (!isStation)
        return QByteArray(1, static_cast<char>(LeadingInt(number)));
    const QByteArray digits = FormatBytes(inside.startsWith("SX") ? "%X" : "%d", *station);
    return digits.rightJustified(std::clamp(LeadingInt(number), 0, WidestAddress), '0');
}

QByteArray ExpandBrackets(const QString& written, std::optional<int> station)
{
    QByteArray text = ToCodePage(written);
    for (qsizetype open = text.indexOf('['); open >= 0; open = text.indexOf('[', open)) {
        const qsizetype close = text.indexOf(']', open);
        if (close < 0)
            break;
        if (const auto expanded = ExpandGroup(QByteArrayView(text).sliced(open + 1, close - open - 1), station))
            text.replace(open, close + 1 - open, *expanded);
        else
            ++open;
    }
    return text;
}

QByteArray WithoutEscapes(QByteArray text)
{
    DecodeHexEscapes(text);
    return text;
}

QByteArray BuildPost(const QByteArray& text, const DeviceSettings& device)
{
    const QList<QByteArray> parts = text.split(';');
    if (parts.size() < 2 || (parts.size() == 2 && parts[1].isEmpty()))
        return WithoutEscapes(text);
    const QByteArray body = WithoutEscapes(parts[1]);
    const QString& host = device.netAddress;
    return "POST " + WithoutEscapes(parts[0]) +
           FormatBytes(PostHeaders, host, device.address, body.size(), host, host) + body;
}

/// Six digits, or as many more as it takes to be the value.
QString WrittenValue(float value)
{
    constexpr int Fewest = 6;
    constexpr int Most = 9;
    int digits = Fewest;
    QString text = Format("%.*g", digits, value);
    while (digits < Most && text.toFloat() != value)
        text = Format("%.*g", ++digits, value);
    return text;
}

} // namespace

QByteArray ADBuildCommand(const ADCmdInfo& command, const DeviceSettings& device)
{
    const QByteArray text = ExpandBrackets(command.text, device.secAddress);
    if (command.endMode == ADEndMode::HttpGet)
        return "GET " + WithoutEscapes(text) + FormatBytes(GetHeaders, device.netAddress);
    if (command.endMode == ADEndMode::HttpPost)
        return BuildPost(text, device);
    return WithoutEscapes(text + ADEndOfLine(command));
}

QByteArray ADBuildOutputCommand(QString text, float value, const DeviceSettings& device)
{
    const qsizetype mark = text.indexOf(ValueMark);
    if (mark >= 0 && text.sliced(mark).startsWith(ValueMarkWithDecimals)) {
        const qsizetype firstDecimal = mark + ValueMark.size() + 1;
        qsizetype end = firstDecimal;
        while (end < text.size() && text[end] == '$')
            ++end;
        text.replace(mark, end - mark, Format(Format("%%1.%df", end - firstDecimal), value));
    } else {
        text.replace(ValueMark, WrittenValue(value));
    }
    const QByteArray bytes = ADBuildCommand({.text = text, .endMode = ADEndMode::None}, device);
    return bytes.first(qstrlen(bytes.constData()));
}

QByteArray ADExpandCharCodes(const QString& pattern)
{
    return ExpandBrackets(pattern, std::nullopt);
}

QByteArray ADEndOfLine(const ADCmdInfo& command)
{
    switch (command.endMode) {
    case ADEndMode::CarriageReturn:
        return "\r";
    case ADEndMode::LineFeed:
        return "\n";
    case ADEndMode::CrLf:
        return "\r\n";
    case ADEndMode::Character:
        return QByteArray(1, static_cast<char>(command.endCharacter));
    default:
        return {};
    }
}
