#include "engine/project/recording/format/stored_values.h"

#include "common/binary_io.h"
#include "common/numbers/numeric.h"
#include "engine/project/model/project.h"

#include <cmath>

namespace {

constexpr float SmallestNudged = 0.01f;
constexpr double Nudge = 5e-7;

/// Changed-value blocks hold floats only.
DeviceValueFormat CodingIn(const BlockFormat& format, const StoredChannel& channel)
{
    return format.changedValues ? DeviceValueFormat::Float : channel.coding;
}

int ValueSize(DeviceValueFormat coding)
{
    using enum DeviceValueFormat;
    return coding == ScaledInt24 || coding == Float || coding == Int32 ? sizeof(std::int32_t) : sizeof(std::int16_t);
}

/// The place of the status byte.
std::optional<int> FindSlot(const BlockFormat& format, BlockBytes block, const StoredChannel& channel)
{
    if (format.changedValues)
        return FindChangedValue(format, block, channel.scanPosition);
    if (channel.scanOffset < 1 || channel.scanOffset + ValueSize(channel.coding) > std::ssize(block))
        return std::nullopt;
    return channel.scanOffset - 1;
}

double DecodeNumber(DeviceValueFormat coding, const std::uint8_t* bytes, double divisor)
{
    switch (coding) {
    case DeviceValueFormat::Float:
        return LoadLe<float>(bytes);
    case DeviceValueFormat::ScaledInt24:
        return DecodeScaledInt24(std::span<const std::uint8_t, 4>(bytes, 4)) / divisor;
    case DeviceValueFormat::Int32:
        return LoadLe<std::int32_t>(bytes) / divisor;
    default:
        return LoadLe<std::int16_t>(bytes) / divisor;
    }
}

} // namespace

StoredChannel DescribeStoredChannel(const CProject& project, const Channel& channel)
{
    StoredChannel stored{.scanOffset = channel.run.scanOffset, .scanPosition = channel.prepared.scanPosition};
    if (channel.settings.divisor != 0)
        stored.divisor = channel.settings.divisor;
    const int slot = channel.prepared.scanDeviceSlot;
    if (slot >= 0 && slot < std::ssize(project.scanDevices))
        stored.coding = project.scanDevices[slot].coding.valueFormat;
    return stored;
}

std::optional<ComputedValue> ReadStoredValue(const BlockFormat& format, BlockBytes block, const StoredChannel& channel)
{
    const auto slot = FindSlot(format, block, channel);
    if (!slot)
        return std::nullopt;
    return WithStoredStatus(block[*slot], DecodeNumber(CodingIn(format, channel), &block[*slot + 1], channel.divisor));
}

std::optional<ComputedValue> DecodeChannelValue(const BlockFormat& format, BlockBytes block,
                                                const StoredChannel& channel)
{
    auto decoded = ReadStoredValue(format, block, channel);
    if (decoded && CodingIn(format, channel) == DeviceValueFormat::Float)
        decoded->value = decoded->value / channel.divisor + (decoded->value >= SmallestNudged ? Nudge : 0);
    return decoded;
}

bool PutChannelValue(const BlockFormat& format, WritableBlock block, const StoredChannel& channel, ComputedValue value)
{
    const auto slot = FindSlot(format, block, channel);
    if (!slot)
        return false;
    block[*slot] = value.status;
    if (format.changedValues || (IsStatusValid(value.status) && channel.coding == DeviceValueFormat::Float))
        StoreLe(&block[*slot + 1], static_cast<float>(value.value * channel.divisor));
    return true;
}

ValueStatus DecodeRangeMarker(float value)
{
    struct Marker {
        float low;
        float high;
        ValueStatus status;
    };
    constexpr Marker Markers[] = {{7.2e31f, 8.8e31f, ValueStatus::Overflow},
                                  {5.4e31f, 6.6e31f, ValueStatus::Underflow},
                                  {3.6e31f, 4.4e31f, ValueStatus::Error},
                                  {1.8e31f, 2.2e31f, ValueStatus::NoData}};
    for (const Marker& marker : Markers) {
        if (value >= marker.low && value <= marker.high)
            return marker.status;
    }
    return ValueStatus::Valid;
}

int StoredChannel::SlotSize() const
{
    return 1 + ValueSize(coding);
}
