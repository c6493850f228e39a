#include "common/strings/hex_text.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/numbers/crc16.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/strings/stored_text.h"

#include <algorithm>

namespace {

constexpr char EscapeMark = '#';
constexpr qsizetype CrcDigits = 4;
constexpr std::uint8_t SubstituteKey = 0x55;

bool IsHexDigit(char character)
{
    return HexDigitValue(character) >= 0;
}

std::uint8_t KeyOf(std::uint16_t crc)
{
    return ScrambleKeyByte(QByteArrayView(reinterpret_cast<const char*>(&crc), sizeof crc));
}

} // namespace

QByteArray BytesToHex(QByteArrayView bytes)
{
    return QByteArray::fromRawData(bytes.data(), bytes.size()).toHex().toUpper();
}

QByteArray HexToBytes(QByteArrayView hex)
{
    QByteArray bytes((hex.size() + 1) / 2, '\0');
    for (qsizetype index = 0; index < bytes.size(); ++index)
        NumberScanner(hex.sliced(2 * index, std::min<qsizetype>(2, hex.size() - 2 * index))).ReadHex(bytes[index]);
    return bytes;
}

bool IsWholeHexBytes(QByteArrayView hex)
{
    return hex.size() % 2 == 0 && std::ranges::all_of(hex, IsHexDigit);
}

QByteArray TextToHex(const QString& text)
{
    return BytesToHex(ToStoredText(text));
}

QString HexToText(QByteArrayView hex)
{
    return FromStoredText(HexToBytes(hex.chopped(hex.size() % 2)));
}

int DecodeHexEscapes(QByteArray& buffer)
{
    QByteArray decoded;
    int count = 0;
    for (auto next = buffer.cbegin(); next != buffer.cend();) {
        const char character = *next++;
        const auto close = character == EscapeMark ? std::find_if_not(next, buffer.cend(), IsHexDigit) : buffer.cend();
        const QByteArrayView digits(next, close);
        if (close == buffer.cend() || *close != EscapeMark || digits.size() % 2 != 0) {
            decoded += character;
            continue;
        }
        decoded += digits.isEmpty() ? QByteArray(1, EscapeMark) : HexToBytes(digits);
        count += digits.isEmpty() ? 0 : 1;
        next = close + 1;
    }
    buffer = decoded;
    return count;
}

std::uint8_t ScrambleKeyByte(QByteArrayView bytes)
{
    std::uint8_t sum = 0;
    for (const char byte : bytes)
        sum += static_cast<std::uint8_t>(byte);
    return sum != 0 ? sum : SubstituteKey;
}

QByteArray ScrambleBytesToHex(QByteArrayView bytes)
{
    const std::uint16_t crc = ComputeCrc16(bytes);
    QByteArray shifted = bytes.toByteArray();
    for (std::uint8_t shift = KeyOf(crc); char& byte : shifted)
        byte = static_cast<char>(byte + shift++);
    return BytesToHex(shifted) + FormatBytes("%04X", crc);
}

QByteArray UnscrambleBytesFromHex(QByteArrayView stored)
{
    if (stored.size() < CrcDigits)
        return {};

    std::uint16_t crc = 0;
    NumberScanner(stored.last(CrcDigits)).ReadHex(crc);
    QByteArray bytes = HexToBytes(stored.first((stored.size() - CrcDigits) / 2 * 2));
    for (std::uint8_t shift = KeyOf(crc); char& byte : bytes)
        byte = static_cast<char>(byte - shift++);
    return bytes;
}

QByteArray ScrambleToHex(const QString& text)
{
    return ScrambleBytesToHex(ToStoredText(text));
}

QString UnscrambleFromHex(QByteArrayView stored)
{
    return FromStoredText(UnscrambleBytesFromHex(stored));
}

std::optional<QByteArray> LoadFileAsHex(const QString& fileName)
{
    const auto content = ReadWholeFile(fileName);
    return content && !content->isEmpty() ? std::optional(BytesToHex(*content)) : std::nullopt;
}

bool SaveHexAsFile(QByteArrayView hex, const QString& fileName)
{
    return WriteWholeFile(fileName, HexToBytes(hex));
}
