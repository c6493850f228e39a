#pragma once

#include "common/numbers/value_status.h"
#include "engine/project/math/formula_evaluator.h"
#include "engine/project/recording/format/block_format.h"

#include <cmath>

// One channel's value in a block. Any thread; nothing here allocates, but for the last function.

struct Channel;

/// Where and how a channel is stored.
struct StoredChannel {
    int scanOffset = 0;   ///< of its value in a fixed block; the status byte lies before it
    int scanPosition = 0; ///< its bit in a changed-value block
    DeviceValueFormat coding = DeviceValueFormat::Float;
    double divisor = 1;

    /// Status byte and value, in a fixed block.
    int SlotSize() const;
};

/// Only a valid status has a number, and not-a-number is an error.
inline ComputedValue WithStoredStatus(std::uint8_t status, double number)
{
    if (!IsStatusValid(status)) [[unlikely]]
        return {0, status};
    if (std::isnan(number)) [[unlikely]]
        return {0, StatusByte(ValueStatus::Error)};
    return {number, status};
}

/// The channel must be a stored one.
StoredChannel DescribeStoredChannel(const CProject& project, const Channel& channel);

/// The value as formulas see it: a float as it stands, an integer divided by the divisor, 0 without a valid status.
/// None when the block does not hold the channel.
std::optional<ComputedValue> ReadStoredValue(const BlockFormat& format, BlockBytes block, const StoredChannel& channel);

/// The same with a float divided too, and nudged so that 0.1 does not show as 0.0999999.
std::optional<ComputedValue> DecodeChannelValue(const BlockFormat& format, BlockBytes block,
                                                const StoredChannel& channel);

/// The reverse; a fixed block keeps its old number under a status that is not valid. False when the block does not
/// hold the channel. Call `SealBlock` afterwards.
bool PutChannelValue(const BlockFormat& format, WritableBlock block, const StoredChannel& channel, ComputedValue value);

/// The status for which a driver delivers this number; `ValueStatus::Valid` for a real value.
ValueStatus DecodeRangeMarker(float value);
