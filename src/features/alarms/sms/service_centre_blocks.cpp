#include "features/alarms/sms/service_centre_blocks.h"

#include "common/format.h"
#include "common/system/registry.h"

#include <algorithm>
#include <cstdint>
#include <utility>

namespace {

constexpr std::pair<std::uint8_t, char> Alphabet[] = {
    {0xA3, 0x01}, {0xA5, 0x03}, {0xE8, 0x04}, {0xE9, 0x05}, {0xF9, 0x06}, {0xEC, 0x07}, {0xF2, 0x08}, {0xC7, 0x09},
    {0x0A, 0x0A}, {0xD8, 0x0B}, {0xF8, 0x0C}, {0x0D, 0x0D}, {0xC5, 0x0E}, {0xE5, 0x0F}, {0x81, 0x10}, {0x5F, 0x11},
    {0x82, 0x12}, {0x83, 0x13}, {0x84, 0x14}, {0x85, 0x15}, {0x86, 0x16}, {0x87, 0x17}, {0x88, 0x18}, {0x89, 0x19},
    {0x8A, 0x1A}, {0x1B, 0x1B}, {0xC6, 0x1C}, {0xE6, 0x1D}, {0xC9, 0x1F}, {0xA4, 0x02}, {0xA1, 0x00}, {0xC4, 0x5B},
    {0xD6, 0x5C}, {0xD1, 0x5F}, {0xDC, 0x5D}, {0xA7, 0x5E}, {0xBF, 0x60}, {0xF1, 0x1E}, {0xE0, 0x7F}, {0xE4, 0x7B},
    {0xF6, 0x7C}, {0xFC, 0x7D}, {0xDF, 0x7E}};

constexpr char StartOfText = '\x02';
constexpr char EndOfText = '\x03';
/// The transaction number and the length with their slashes, and the checksum.
constexpr int UcpFrameLength = 2 + 1 + 5 + 1 + 2;

QByteArray Translate(QByteArray text)
{
    std::ranges::transform(text, text.begin(), TranslateSmsChar);
    return text;
}

unsigned SumOfBytes(const QByteArray& bytes, unsigned mask)
{
    unsigned sum = 0;
    for (const char byte : bytes)
        sum += static_cast<std::uint8_t>(byte) & mask;
    return sum;
}

} // namespace

char TranslateSmsChar(char character)
{
    for (const auto& [from, to] : Alphabet) {
        if (from == static_cast<std::uint8_t>(character))
            return to;
    }
    return character >= ' ' && character <= 'z' ? character : ' ';
}

QByteArray MakeUcpBlock(const QByteArray& number, const QByteArray& text)
{
    const QByteArray originator = ReadRegistryValue("SMS", "UcpOriginator").value_or("230829");
    const QByteArray authentication = ReadRegistryValue("SMS", "UcpAuthenticationCode").value_or("64738");
    const QByteArray fields = "O/51/" + number + '/' + originator + '/' + authentication + "/1///////////////3//" +
                              Translate(text).toHex().toUpper() + "/////////////";
    const QByteArray checked = FormatBytes("00/%05d/", static_cast<int>(fields.size()) + UcpFrameLength) + fields;
    return StartOfText + checked + FormatBytes("%02X", SumOfBytes(checked, 0xFF) & 0xFF) + EndOfText;
}

QByteArray MakeTapBlock(const QByteArray& number, const QByteArray& text)
{
    QByteArray block = StartOfText + number + '\r' + Translate(text) + '\r' + EndOfText;
    const unsigned sum = SumOfBytes(block, 0x7F);
    for (const int shift : {8, 4, 0})
        block += static_cast<char>('0' + ((sum >> shift) & 0xF));
    return block + '\r';
}

QByteArray GetSlashField(const QByteArray& block, int slashes)
{
    return block.split('/').value(slashes);
}
