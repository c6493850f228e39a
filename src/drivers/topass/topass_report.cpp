#include "drivers/topass/topass_report.h"

#include "common/files/text_cursor.h"
#include "common/numbers/number_scanner.h"
#include "drivers/kit/device_channels.h"
#include "platform/code_page.h"

namespace {

constexpr char MarkerLine = '\x01';
/// Far more than any unit has.
constexpr int LongestUnit = 100;

bool IsHexDigit(char c)
{
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F') || (c >= 'a' && c <= 'f');
}

/// "%B0C" is "°C". What an escape gives may begin another.
QString ToPassDecodeEscapes(QByteArray text)
{
    constexpr int EscapeLength = 3;
    for (qsizetype at = text.indexOf('%'); at >= 0 && at + EscapeLength <= text.size(); at = text.indexOf('%', at)) {
        const QByteArrayView digits = QByteArrayView(text).sliced(at + 1, EscapeLength - 1);
        const char code =
            IsHexDigit(digits.front()) ? static_cast<char>(NumberScanner(digits).ReadHexInteger().value_or(0)) : '\0';
        if (code == 0)
            break;
        text.replace(at, EscapeLength, QByteArray(1, code));
    }
    return FromCodePage(text);
}

ToPassChannelInfo TakeChannel(TextCursor& cursor)
{
    ToPassChannelInfo channel;
    channel.name = cursor.TakeText();
    channel.unit = ToPassDecodeEscapes(cursor.TakeLine(0, LongestUnit));
    const QByteArray value = cursor.TakeLine();
    NumberScanner(value).Read(channel.value);
    return channel;
}

} // namespace

std::optional<std::vector<ToPassDeviceInfo>> ToPassParseReply(QByteArrayView text)
{
    TextCursor cursor(text);
    if (!cursor.StartsWith("TPS\n"))
        return std::nullopt;
    cursor.SkipLine();
    const auto hasEntry = [&cursor] { return !cursor.AtEnd() && cursor.Peek() != MarkerLine; };
    int unused = 0;
    int deviceCount = 0;
    ScanNumbers(cursor.TakeLine(), unused, deviceCount);
    std::vector<ToPassDeviceInfo> devices;
    for (; deviceCount > 0 && hasEntry(); --deviceCount) {
        ToPassDeviceInfo& device = devices.emplace_back();
        device.name = cursor.TakeText();
        int channelCount = 0;
        ScanNumbers(cursor.TakeLine(), channelCount);
        for (; channelCount > 0 && hasEntry(); --channelCount)
            device.channels.push_back(TakeChannel(cursor));
    }
    return devices;
}

QString ToPassMakeChannelLabel(const QString& deviceName, const QString& channelName, int channelCount)
{
    const QString channel = channelName.rightJustified(QString::number(channelCount).size()).left(MaxChannelTextLength);
    return deviceName.left(MaxChannelTextLength - channel.size()) + channel;
}
