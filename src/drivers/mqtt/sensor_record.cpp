#include "drivers/mqtt/sensor_record.h"

#include "common/numbers/numeric.h"
#include "common/strings/hex_text.h"

#include <QtEndian>

#include <algorithm>
#include <cmath>

namespace {

/// Numbers have their high byte first.
using Bytes = const std::uint8_t*;

/// As IEEE 754, but the highest exponent gives ordinary numbers too.
double FloatFromBits(std::uint32_t bits, int exponentBits, int fractionBits)
{
    const std::uint32_t leadingOne = 1u << fractionBits;
    const std::uint32_t fraction = bits % leadingOne;
    const int exponent = static_cast<int>(bits >> fractionBits) % (1 << exponentBits);
    const int bias = (1 << (exponentBits - 1)) - 1;
    const double magnitude =
        std::ldexp(exponent == 0 ? fraction : leadingOne + fraction, std::max(exponent, 1) - bias - fractionBits);
    return bits >> (exponentBits + fractionBits) ? -magnitude : magnitude;
}

double HalfFromBytes(Bytes bytes)
{
    return FloatFromBits(qFromBigEndian<std::uint16_t>(bytes), 5, 10);
}

double SingleFromBytes(Bytes bytes)
{
    return FloatFromBits(qFromBigEndian<std::uint32_t>(bytes), 8, 23);
}

double SignedByte(Bytes bytes)
{
    return static_cast<std::int8_t>(bytes[0]);
}

double Unsigned24(Bytes bytes)
{
    return bytes[0] << 16 | bytes[1] << 8 | bytes[2];
}

double Halves(Bytes bytes)
{
    return bytes[0] / 2.0;
}

double SevenBitQuarters(Bytes bytes)
{
    return (bytes[0] & 0x7F) / 4.0;
}

/// 1 when four bytes, each taken as signed, add up to a negative 32-bit number.
double NegativeWord(Bytes bytes)
{
    std::uint32_t word = 0;
    for (const std::uint8_t byte : std::span(bytes, sizeof word))
        word = (word << 8) + static_cast<std::int8_t>(byte);
    return static_cast<std::int32_t>(word) < 0;
}

struct RecordType {
    std::uint8_t code; ///< The first byte.
    int length;
};

constexpr RecordType RecordTypes[] = {{0x10, 9}, {0x11, 9}, {0x12, 7}, {0x13, 7}, {0x20, 7},  {0x21, 7},
                                      {0x30, 7}, {0x31, 7}, {0x40, 8}, {0x41, 9}, {0x42, 11}, {0x43, 9},
                                      {0x44, 9}, {0x45, 9}, {0x46, 9}, {0x47, 9}};

struct Quantity {
    std::uint8_t type;
    const char* name;
    int offset;
    double (*decode)(Bytes);
};

constexpr Quantity Quantities[] = {
    {0x10, "ZAcceleration", 3, HalfFromBytes},
    {0x10, "ZVelocity", 5, HalfFromBytes},
    {0x10, "ZTemperature", 7, HalfFromBytes},
    {0x11, "XYZAcceleration", 3, HalfFromBytes},
    {0x11, "XYZVelocity", 5, HalfFromBytes},
    {0x11, "XYZTemperature", 7, HalfFromBytes},
    {0x12, "XAcceleration", 3, HalfFromBytes},
    {0x12, "XVelocity", 5, HalfFromBytes},
    {0x13, "YAcceleration", 3, HalfFromBytes},
    {0x13, "YVelocity", 5, HalfFromBytes},
    {0x20, "Temperature1", 3, SingleFromBytes},
    {0x21, "Temperature2", 3, SingleFromBytes},
    {0x30, "Pressure", 3, SingleFromBytes},
    {0x31, "Temperature3", 3, SingleFromBytes},
    {0x40, "Uptime", 1, Unsigned24},
    {0x40, "BatteryLeft", 4, Halves},
    {0x40, "rssi", 5, SignedByte},
    {0x40, "per", 6, SignedByte},
    {0x40, "snr", 7, SevenBitQuarters},
    {0x41, "Status", 1, NegativeWord},
    {0x43, "Longitude", 1, SingleFromBytes},
    {0x43, "Latitude", 5, SingleFromBytes},
};

bool IsKnownSensorRecord(Bytes bytes, qsizetype length)
{
    return std::ranges::any_of(RecordTypes,
                               [=](const RecordType& type) { return length == type.length && bytes[0] == type.code; });
}

} // namespace

DeviceScanValue DecodeSensorValue(QByteArrayView hexText, QByteArrayView quantity)
{
    const QByteArray record = IsWholeHexBytes(hexText) ? HexToBytes(hexText) : QByteArray();
    const auto bytes = reinterpret_cast<Bytes>(record.constData());
    if (!IsKnownSensorRecord(bytes, record.size()))
        return {ValueStatus::Error};
    for (const Quantity& known : Quantities) {
        if (known.type == bytes[0] && quantity == known.name) {
            const double value = std::clamp(known.decode(bytes + known.offset), -LargestFloat, LargestFloat);
            return {ValueStatus::Valid, static_cast<float>(value)};
        }
    }
    return {ValueStatus::NoData};
}
