#include "drivers/modbus/modbus_values.h"

#include "common/numbers/numeric.h"

#include <QtEndian>

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

constexpr std::uint16_t SignOffset = 0x8000;
constexpr std::int64_t Low24Bits = 0xFFFFFF;
constexpr std::int64_t DigitsPerRegister = 10000;
constexpr std::int64_t SevenDigits = 10000000;
constexpr int HighestWordDigits = 1000;

std::uint16_t RegisterAt(QByteArrayView registers, int index)
{
    return qFromBigEndian<quint16>(registers.data() + 2 * index);
}

std::uint32_t PairOf(QByteArrayView registers, bool highWordFirst)
{
    const std::uint32_t pair = qFromBigEndian<quint32>(registers.data());
    return highWordFirst ? pair : std::rotl(pair, 16);
}

double Gain(const ModbusChannelInfo& entry)
{
    return (double(entry.maximum) - entry.minimum) / ModbusChannelInfo::RawSpan;
}

/// The formats wider than a register take the offset of the range only when they are signed.
double ScaleWide(const ModbusChannelInfo& entry, std::int64_t raw)
{
    return raw * Gain(entry) + (entry.isSigned ? SignOffset * Gain(entry) + entry.minimum : 0);
}

std::int64_t DecodeInt32(const ModbusChannelInfo& entry, std::uint32_t pair)
{
    const bool is24Bit = entry.format == ModbusFormat::INT32S24;
    std::int64_t raw = entry.isSigned && !is24Bit ? std::int64_t{static_cast<std::int32_t>(pair)} : std::int64_t{pair};
    if (entry.divisor != 1)
        raw = TruncateToInt64(static_cast<float>(raw) / entry.divisor);
    return is24Bit ? raw & Low24Bits : raw;
}

/// Keeps the lowest seven digits, which a float can hold.
std::int64_t DecodeDecimalDigits(const ModbusChannelInfo& entry, QByteArrayView registers)
{
    if (entry.divisor == 1)
        return RegisterAt(registers, 1) % HighestWordDigits * DigitsPerRegister + RegisterAt(registers, 0);
    std::int64_t number = entry.format == ModbusFormat::MOD10_4 ? RegisterAt(registers, 3) % HighestWordDigits : 0;
    for (int index = 2; index >= 0; --index)
        number = number * DigitsPerRegister + RegisterAt(registers, index);
    return TruncateToInt64(number / double(entry.divisor)) % SevenDigits;
}

/// What the registers of an output can hold.
double WithinRegisters(const ModbusChannelInfo& entry, float value)
{
    if (entry.format == ModbusFormat::FLOAT)
        return value;
    // "unsigned" is the preset, and many devices whose rows have it take negative numbers.
    const double half = entry.format == ModbusFormat::INT ? 0x1p15 : 0x1p31;
    return std::clamp<double>(value, -half, (entry.isSigned ? half : 2 * half) - 1);
}

} // namespace

std::vector<ModbusBlock> MakeModbusBlocks(std::span<const ModbusChannelInfo> readList, int repeats)
{
    std::vector<ModbusBlock> blocks;
    for (int index = 0; index < std::ssize(readList); ++index) {
        const ModbusObject object = ModbusObject::Of(readList[index].address);
        const int quantity = readList[index].RegisterCount();
        const int limit = (object.IsBit() ? ModbusExchange::MaxReadBits : ModbusExchange::MaxReadRegisters) / repeats;
        const bool follows = !blocks.empty() && blocks.back().start.function == object.function &&
                             blocks.back().start.offset + blocks.back().quantity == object.offset;
        if (!follows || blocks.back().quantity + quantity > limit)
            blocks.push_back({object, index});
        ++blocks.back().entryCount;
        blocks.back().quantity += quantity;
    }
    return blocks;
}

float DecodeModbusValue(const ModbusChannelInfo& entry, QByteArrayView registers, bool swapWords)
{
    switch (entry.format) {
    case ModbusFormat::FLOAT:
        return std::bit_cast<float>(PairOf(registers, swapWords)) / entry.divisor;
    case ModbusFormat::INT32:
    case ModbusFormat::INT32S24:
        return static_cast<float>(ScaleWide(entry, DecodeInt32(entry, PairOf(registers, swapWords))));
    case ModbusFormat::MOD10_3:
    case ModbusFormat::MOD10_4:
        return static_cast<float>(ScaleWide(entry, DecodeDecimalDigits(entry, registers)));
    default:
        const std::uint16_t raw = RegisterAt(registers, 0) ^ (entry.isSigned ? SignOffset : 0);
        return static_cast<float>((entry.minimum + Gain(entry) * raw) / entry.divisor);
    }
}

bool FitsModbusOutput(const ModbusChannelInfo& entry, float value)
{
    return entry.outputKind == ModbusOutputKind::Coil ||
           TruncateToInt64(WithinRegisters(entry, value)) == TruncateToInt64(value);
}

QByteArray EncodeModbusValue(const ModbusChannelInfo& entry, float value, bool swapWords)
{
    QByteArray bytes(sizeof(std::uint32_t), '\0');
    const auto integer = static_cast<std::uint32_t>(TruncateToInt64(WithinRegisters(entry, value)));
    switch (entry.format) {
    case ModbusFormat::INT:
        qToBigEndian(integer, bytes.data());
        return bytes.last(sizeof(std::uint16_t));
    case ModbusFormat::FLOAT:
        qToBigEndian(std::rotl(std::bit_cast<std::uint32_t>(value), swapWords ? 0 : 16), bytes.data());
        return bytes;
    case ModbusFormat::INT32:
        qToBigEndian(integer, bytes.data());
        return bytes;
    default:
        return {};
    }
}
