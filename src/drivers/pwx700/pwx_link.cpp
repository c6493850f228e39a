#include "drivers/pwx700/pwx_link.h"

#include "common/numbers/crc16.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "common/system/registry.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"
#include "platform/code_page.h"

#include <QStringList>

namespace {

constexpr int LongestText = 99999;
/// A placeholder: each logger has its own.
constexpr char DefaultKey[] = "000000000000000000000000000000000000000000000000";

constexpr QChar SectionMark{1};
constexpr int LinesBeforeSerial = 2;
constexpr int LeastInfoLines = 5;

/// Does the same both ways.
QByteArray Scramble(QByteArray text)
{
    static const QByteArray key = [] {
        const QByteArray own = ReadRegistryValue("PWX700", "Key").value_or("");
        return own.isEmpty() ? QByteArray(DefaultKey) : own;
    }();
    for (qsizetype i = 0; i < text.size(); ++i)
        text[i] = static_cast<char>(text[i] ^ key[i % key.size()]);
    return text;
}

char HighByte(qsizetype number)
{
    return static_cast<char>(number >> 8);
}

/// Walks the lines of a layout reply.
class LayoutLines {
public:
    explicit LayoutLines(QStringList lines) : m_lines(std::move(lines)) {}

    bool AtEnd() const { return m_at >= m_lines.size(); }
    bool IsCutShort() const { return m_cutShort; }
    QString Take()
    {
        m_cutShort |= AtEnd();
        return m_lines.value(m_at++);
    }

private:
    const QStringList m_lines;
    qsizetype m_at = 0;
    bool m_cutShort = false;
};

PWXChannelInfo TakeChannel(LayoutLines& lines)
{
    PWXChannelInfo channel;
    const QByteArray numbers = lines.Take().toLatin1();
    if (NumberScanner scanner(numbers); scanner.ReadHex(channel.code))
        scanner.ReadNext(channel.decimals);
    for (QString* text : {&channel.identifier, &channel.name, &channel.otherName, &channel.description, &channel.unit})
        *text = lines.Take();
    return channel;
}

PWXDeviceInfo TakeDevice(LayoutLines& lines)
{
    PWXDeviceInfo device;
    int channels = 0;
    ScanNumbers(lines.Take().toLatin1(), channels, device.firstWord, device.secondWord, device.real);
    device.identifier = lines.Take();
    device.name = lines.Take();
    while (channels-- > 0 && !lines.IsCutShort())
        device.channels.push_back(TakeChannel(lines));
    return device;
}

} // namespace

std::optional<PWXTextHeader> ParsePWXTextHeader(QByteArrayView header)
{
    PWXTextHeader parsed;
    NumberScanner scanner(header);
    const bool isHeader = scanner.Skip("pwx") && scanner.ReadHex(parsed.length) && scanner.Skip(';') &&
                          scanner.ReadHex(parsed.crc) && parsed.length >= 0 && parsed.length <= LongestText;
    return isHeader ? std::optional(parsed) : std::nullopt;
}

QByteArray MakePWXRequest(int index, const PWXLogin::Texts& login, const QByteArray& command)
{
    static std::array<std::atomic<std::uint16_t>, MaxDevices + 1> counters;
    const std::uint16_t number = ++counters.at(index);
    const QByteArray text = ToCodePage(login.userName) + '\n' + ToCodePage(login.password) + '\n' + command;
    const QByteArray payload = BytesToHex(Scramble(text)) + '\0';
    const char header[] = {HighByte(number),
                           static_cast<char>(number),
                           0,
                           0,
                           0,
                           6,
                           static_cast<char>(GetDevice(index).secAddress),
                           4,
                           '\xFF',
                           '\xFF',
                           HighByte(payload.size()),
                           static_cast<char>(payload.size())};
    return QByteArray(header, sizeof header) + payload;
}

QString PWXLink::Ask(const QByteArray& command) const
{
    FlushDeviceInput(m_index);
    WriteDeviceBytes(m_index, MakePWXRequest(m_index, m_login, command));
    return ReceiveText();
}

QString PWXLink::ReceiveText() const
{
    const std::optional<QByteArray> header = ReadDeviceExactly(m_index, PWXTextHeaderSize);
    const std::optional<PWXTextHeader> parsed = header ? ParsePWXTextHeader(*header) : std::nullopt;
    const std::optional<QByteArray> payload = parsed ? ReadDeviceExactly(m_index, parsed->length) : std::nullopt;
    if (!payload || ComputeCrc16(*payload) != parsed->crc)
        return {};
    return QString::fromUtf8(Scramble(HexToBytes(*payload)));
}

std::optional<PWXConfig> PWXLink::ReadLoggerInfo() const
{
    QStringList texts = Ask("INFO").split('\n');
    if (texts.last().isEmpty())
        texts.removeLast();
    if (texts.size() < LeastInfoLines)
        return std::nullopt;
    PWXConfig layout;
    LayoutLines lines(texts);
    while (!lines.AtEnd()) {
        const QString line = lines.Take();
        if (line == SectionMark + QString("INFO")) {
            for (int skipped = 0; skipped < LinesBeforeSerial; ++skipped)
                layout.serial = lines.Take();
        } else if (line == SectionMark + QString("DEVICES")) {
            for (int count = lines.Take().toInt(); count > 0 && !lines.IsCutShort(); --count)
                layout.devices.push_back(TakeDevice(lines));
        }
        if (lines.IsCutShort())
            return std::nullopt;
    }
    return layout;
}
