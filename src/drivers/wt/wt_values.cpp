#include "drivers/wt/wt_values.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "engine/devices/table/device_types.h"

#include <QtEndian>

#include <bit>
#include <cmath>

namespace {

constexpr int ValueSize = 4;
constexpr int FrameHeadSize = 4;
/// A WT1600 has no block head of the common form.
constexpr int ShortHeadSize = 6;
constexpr int TerminatorSize = 1;
constexpr qsizetype BlockStartLimit = 10;

// Where a text field has its status and its value.
constexpr int CodeLength = 4;
constexpr int StatusColumn = 4;
constexpr int ValueColumn = 6;
constexpr int MinutesColumn = 10;
constexpr int SecondsColumn = 13;

constexpr char OverRange = 'I';

/// What the instruments show as bars.
bool IsNoValue(double value)
{
    constexpr double OldMark = 888888;
    constexpr double LeastMark = 9e8;
    return !std::isfinite(value) || value == OldMark || value >= LeastMark;
}

void StoreValue(ScanRecord record, int channel, double value)
{
    SetScanValue(record, channel, IsNoValue(value) ? ValueStatus::Error : ValueStatus::Valid,
                 std::isfinite(value) ? static_cast<float>(value) : 0);
}

WTBlock Cut(QByteArrayView received, qsizetype start, qsizetype size, int endSize)
{
    if (received.size() < start + size + endSize)
        return {};
    return {WTBlock::State::Complete, received.sliced(start, size)};
}

/// "#4" and four digits, for example.
WTBlock FindBlock(QByteArrayView received, int endSize)
{
    const qsizetype mark = received.first(std::min(received.size(), BlockStartLimit)).indexOf('#');
    if (mark < 0)
        return {received.size() < BlockStartLimit ? WTBlock::State::Incomplete : WTBlock::State::Invalid};
    const QByteArrayView head = received.sliced(mark + 1);
    if (head.isEmpty())
        return {};
    const int digits = head.front() - '0';
    if (digits < 1 || digits > 9)
        return {WTBlock::State::Invalid};
    if (head.size() < 1 + digits)
        return {};
    const QByteArrayView length = head.sliced(1, digits);
    if (!std::ranges::all_of(length, IsAsciiDigit))
        return {WTBlock::State::Invalid};
    const qsizetype size = length.toLongLong();
    return size == 0 || size % ValueSize != 0 ? WTBlock{WTBlock::State::Invalid}
                                              : Cut(received, mark + 2 + digits, size, endSize);
}

QByteArrayView At(QByteArrayView field, qsizetype column)
{
    return field.sliced(std::min(column, field.size()));
}

/// The fields of a text, whose separators are commas and line ends.
template <class Take>
void ForEachField(QByteArrayView text, Take take)
{
    while (!text.isEmpty()) {
        const qsizetype length =
            std::ranges::find_if(text, [](char each) { return each == ',' || each == '\n'; }) - text.begin();
        if (!take(text.first(length)))
            return;
        text = At(text, length + 1);
    }
}

void StoreNumber(ScanRecord record, int channel, QByteArrayView number)
{
    if (const std::optional<double> value = NumberScanner(number).ReadDouble())
        StoreValue(record, channel, *value);
    else
        SetScanValue(record, channel, ValueStatus::Error, 0);
}

/// "HM  N 123:45:06"
std::optional<double> ReadHours(QByteArrayView field)
{
    constexpr double MinutesPerHour = 60;
    constexpr double SecondsPerHour = 3600;
    const auto hours = NumberScanner(At(field, ValueColumn)).ReadInteger();
    const auto minutes = NumberScanner(At(field, MinutesColumn)).ReadInteger();
    const auto seconds = NumberScanner(At(field, SecondsColumn)).ReadInteger();
    if (!hours || !minutes || !seconds)
        return std::nullopt;
    return static_cast<double>(*hours) + static_cast<double>(*minutes) / MinutesPerHour +
           static_cast<double>(*seconds) / SecondsPerHour;
}

} // namespace

WTBlock FindWTBlock(QByteArrayView received, DeviceType type, WTTransport transport, int wantedValues)
{
    int endSize = transport == WTTransport::Port ? TerminatorSize : 0;
    if (transport == WTTransport::Framed) {
        if (received.size() < FrameHeadSize)
            return {};
        const auto length = qFromBigEndian<std::uint16_t>(received.data() + FrameHeadSize / 2);
        received = received.sliced(FrameHeadSize);
        if (received.size() < length)
            return {};
        received = received.first(length);
    }
    WTBlock block = type == DeviceType::WT1600
                        ? Cut(received, ShortHeadSize, static_cast<qsizetype>(wantedValues) * ValueSize, endSize)
                        : FindBlock(received, endSize);
    // The frame is there, so nothing more comes.
    if (transport == WTTransport::Framed && block.state == WTBlock::State::Incomplete)
        block.state = WTBlock::State::Invalid;
    return block;
}

void ConvertWTBlock(QByteArrayView values, const DeviceInterfaceData& device, int first, int count, ScanRecord record)
{
    const bool isLittleEndian = device.type == DeviceType::WT5000;
    const auto available = static_cast<int>(values.size() / ValueSize);
    const int end = std::min<int>(first + std::min(count, available), static_cast<int>(device.channelInfo.size()));
    const char* bytes = values.data();
    for (int channel = first; channel < end; ++channel, bytes += ValueSize) {
        if (!device.channelInfo[channel].used)
            continue;
        const auto bits =
            isLittleEndian ? qFromLittleEndian<std::uint32_t>(bytes) : qFromBigEndian<std::uint32_t>(bytes);
        StoreValue(record, channel, std::bit_cast<float>(bits));
    }
}

std::optional<QByteArrayView> FindWTText(QByteArrayView received)
{
    for (const QByteArrayView end : {QByteArrayView("\r\nEND\r\n"), QByteArrayView("\nEND\n")}) {
        if (const qsizetype at = received.indexOf(end); at >= 0)
            return received.first(at);
    }
    return std::nullopt;
}

void ConvertWTText(QByteArrayView text, const DeviceInterfaceData& device, ScanRecord record)
{
    int channel = 0;
    const auto isSkipped = [&] {
        return channel < std::ssize(device.channelInfo) && !device.channelInfo[channel].used;
    };
    ForEachField(text, [&](QByteArrayView field) {
        while (isSkipped())
            ++channel;
        if (channel >= std::ssize(device.channelInfo))
            return false;
        StoreNumber(record, channel, At(field, ValueColumn));
        if (At(field, StatusColumn).startsWith(OverRange))
            SetScanValue(record, channel, ValueStatus::Overflow, 0);
        ++channel;
        return true;
    });
}

void ConvertWTCodedText(QByteArrayView text, const DeviceInterfaceData& device, ScanRecord record)
{
    const QStringList& codes = WTItemCodeTable(device.type);
    ForEachField(text, [&](QByteArrayView field) {
        QByteArray code = field.first(std::min<qsizetype>(field.size(), CodeLength)).toByteArray();
        while (code.endsWith(' '))
            code.chop(1);
        const auto channel = static_cast<int>(codes.indexOf(QLatin1StringView(code)));
        if (channel < 0)
            return true;
        const QByteArrayView status = At(field, StatusColumn);
        if (status.startsWith(OverRange))
            SetScanValue(record, channel, ValueStatus::Overflow, 0);
        else if (!status.startsWith('N') && !status.startsWith('P'))
            SetScanValue(record, channel, ValueStatus::Error, 0);
        else if (code != "HM")
            StoreNumber(record, channel, At(field, ValueColumn));
        else if (const std::optional<double> hours = ReadHours(field))
            StoreValue(record, channel, *hours);
        else
            SetScanValue(record, channel, ValueStatus::Error, 0);
        return true;
    });
}
