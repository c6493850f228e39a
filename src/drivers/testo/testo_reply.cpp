#include "drivers/testo/testo_reply.h"

#include <QtEndian>

#include <cmath>

namespace {

constexpr char StartMark = '!';
constexpr int LengthPosition = 5;
constexpr int BytesNotCounted = 8;
constexpr int CountPosition = 11;

// The first channel, and the places in each.
constexpr int FirstChannel = 13;
constexpr int ChannelSize = 5;
constexpr int ValuePosition = 1;
constexpr int ExponentPosition = 3;

QString UnitOf(char code)
{
    switch (code) {
    case 1:
    case 7:
        return QStringLiteral("°C");
    case 2:
    case 8:
        return QStringLiteral("°F");
    case 3:
        return QStringLiteral("%");
    default:
        return {};
    }
}

} // namespace

double TestoReading::Value() const
{
    return value * std::pow(10.0, exponent);
}

std::optional<int> TestoReply::LengthOf(QByteArrayView head)
{
    const int length = (head[LengthPosition] & 0xFF) + BytesNotCounted;
    return head.startsWith(StartMark) && length >= FirstChannel ? std::optional(length) : std::nullopt;
}

std::optional<std::vector<TestoReading>> TestoReply::Read(QByteArrayView reply)
{
    const int count = reply[CountPosition] & 0xFF;
    if (reply.size() < FirstChannel + count * ChannelSize)
        return std::nullopt;
    std::vector<TestoReading> readings;
    for (int channel = 0; channel < count; ++channel) {
        const char* const bytes = reply.data() + FirstChannel + channel * ChannelSize;
        readings.push_back({UnitOf(bytes[0]), qFromBigEndian<qint16>(bytes + ValuePosition),
                            static_cast<signed char>(bytes[ExponentPosition])});
    }
    return readings;
}
