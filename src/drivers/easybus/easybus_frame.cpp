#include "drivers/easybus/easybus_frame.h"

#include "common/format.h"
#include "common/time/time_zone.h"

#include <cmath>
#include <limits>

namespace {

constexpr int CheckPolynomial = 0x07;
constexpr int RefusedKind = 5;
constexpr int InvertedBits = 0xFF;

constexpr int WordErrors = 0x3FE0;
constexpr int WordZero = 2048;
constexpr int WordValueBits = 14;

constexpr int LongValueBits = 27;
constexpr int LongErrors = 0x07F5E100;
constexpr int LongZero = 0x02000000;
constexpr int LongDecimalsZero = 15;

EasybusValue FromLong(const EasybusReply& reply)
{
    const std::uint32_t all =
        static_cast<std::uint32_t>(reply.Byte(3)) << 24 | reply.Byte(4) << 16 | reply.Byte(6) << 8 | reply.Byte(7);
    const int raw = static_cast<int>(all & ((1U << LongValueBits) - 1));
    if (raw >= LongErrors)
        return {true, static_cast<double>(raw - LongZero - WordErrors)};
    const int value = raw >> (LongValueBits - 1) != 0 ? raw - (1 << LongValueBits) : raw;
    const int decimals = ((reply.Byte(3) ^ InvertedBits) >> 3) - LongDecimalsZero;
    return {false, (value + LongZero) / std::pow(10.0, decimals)};
}

TimeValue FirstTime()
{
    static const TimeValue first = MakeTimeValue({.day = 1, .month = 1, .year = 1997});
    return first;
}

std::optional<std::uint32_t> CountSeconds(TimeValue standardTime)
{
    const double seconds = std::floor(standardTime) - FirstTime();
    if (seconds < 0 || seconds > std::numeric_limits<std::uint32_t>::max())
        return std::nullopt;
    return static_cast<std::uint32_t>(seconds);
}

} // namespace

std::uint8_t EasybusCheckByte(std::uint8_t first, std::uint8_t second)
{
    int rest = first << 8 | second;
    for (int bit = 0; bit < 16; ++bit)
        rest = (rest & 0x8000 ? rest << 1 ^ CheckPolynomial << 8 : rest << 1) & 0xFFFF;
    return static_cast<std::uint8_t>(rest >> 8 ^ InvertedBits);
}

QByteArray MakeEasybusFrame(int address, EasybusCommand command, QByteArrayView data)
{
    QByteArray frame;
    const auto addBlock = [&frame](int first, int second) {
        const auto inverted = static_cast<std::uint8_t>(first ^ InvertedBits);
        const auto plain = static_cast<std::uint8_t>(second);
        for (const std::uint8_t byte : {inverted, plain, EasybusCheckByte(inverted, plain)})
            frame += static_cast<char>(byte);
    };
    // The length counts in steps of two for each further block.
    addBlock(address, static_cast<int>(command) << 4 | static_cast<int>(data.size()));
    for (qsizetype at = 0; at + 1 < data.size(); at += 2)
        addBlock(data[at], data[at + 1]);
    return frame;
}

EasybusReply::EasybusReply(QByteArrayView received, int longestReply)
{
    const auto byteAt = [received](int position) { return static_cast<std::uint8_t>(received[position]); };
    const auto isIntact = [&](int block) {
        return EasybusCheckByte(byteAt(block), byteAt(block + 1)) == byteAt(block + 2);
    };
    if (received.size() < EasybusBlockSize)
        return;
    if (!isIntact(0)) {
        kind = Kind::Damaged;
        return;
    }
    if (byteAt(1) >> 4 == RefusedKind) {
        kind = Kind::Refused;
        return;
    }
    const int coded = ((byteAt(1) >> 1 & 3) + 1) * EasybusBlockSize;
    const int length = coded == LongestEasybusReply ? longestReply : coded;
    if (received.size() < length)
        return;
    m_bytes = received.first(length).toByteArray();
    kind = Kind::Data;
    for (int block = 0; block < length; block += EasybusBlockSize) {
        if (!isIntact(block))
            kind = Kind::Damaged;
        m_bytes[block] = static_cast<char>(byteAt(block) ^ InvertedBits);
    }
}

std::uint8_t EasybusReply::Byte(int position) const
{
    return position < m_bytes.size() ? static_cast<std::uint8_t>(m_bytes[position]) : 0;
}

std::optional<std::uint32_t> EasybusReply::DoubleWord() const
{
    if (Size() < LongestEasybusReply)
        return std::nullopt;
    return static_cast<std::uint32_t>(Word()) << 16 | Byte(9) << 8 | Byte(10);
}

QString EasybusReply::SerialNumber() const
{
    return Format("%02X%02X%02X%02X", Byte(3), Byte(4), Byte(6), Byte(7));
}

EasybusValue EasybusValue::FromWord(int word)
{
    const int raw = word & ((1 << WordValueBits) - 1);
    if (raw >= WordErrors)
        return {true, static_cast<double>(raw - WordErrors)};
    return {false, (raw - WordZero) / std::pow(10.0, word >> WordValueBits)};
}

std::optional<EasybusValue> EasybusValue::FromReply(const EasybusReply& reply)
{
    if (!reply.IsData() || reply.Size() <= EasybusBlockSize)
        return std::nullopt;
    return reply.Size() == 2 * EasybusBlockSize ? FromWord(reply.Byte(3) << 8 | reply.Byte(4)) : FromLong(reply);
}

std::optional<std::uint32_t> ToEasybusTime(TimeValue time)
{
    return CountSeconds(ApplyDaylightSavingShift(time, -1));
}

std::optional<std::uint32_t> GetEasybusTime()
{
    return CountSeconds(GetStandardTime());
}

TimeValue FromEasybusTime(double seconds)
{
    return ApplyDaylightSavingShift(FirstTime() + seconds, 1);
}
