#pragma once

#include "common/binary_io.h"
#include "common/numbers/value_status.h"

#include <cstdint>

/// A float that holds this has not been set yet: a cached limit, an extreme value.
inline constexpr float ValueNotSet = 3.4028235e37f;

/// One channel's value in one scan.
struct ScanChannelInfo {
    static constexpr int LevelShift = 4;

    /// Low four bits: the `ValueStatus`. High four bits: the most important active alarm level plus one.
    std::uint8_t status = 0;
    float value = 0;

    static constexpr ScanChannelInfo WithStatus(ValueStatus status, float value = 0)
    {
        return {StatusByte(status), value};
    }

    constexpr bool IsValid() const { return IsStatusValid(status); }
    constexpr ValueStatus Status() const { return StatusOf(status); }
    /// The level index, or -1 without alarm.
    constexpr int AlarmLevel() const { return (status >> LevelShift) - 1; }
    constexpr void SetAlarmLevel(int level)
    {
        status = static_cast<std::uint8_t>((status & ValueStatusMask) | ((level + 1) << LevelShift));
    }

    bool operator==(const ScanChannelInfo&) const = default;
};

/// In blocks and history rings a value takes five bytes: the status byte, then the float.
inline constexpr int ValueSlotSize = 5;

inline ScanChannelInfo LoadValueSlot(const std::uint8_t* slot)
{
    return {slot[0], LoadLe<float>(slot + 1)};
}

inline void StoreValueSlot(std::uint8_t* slot, ScanChannelInfo value)
{
    slot[0] = value.status;
    StoreLe(slot + 1, value.value);
}

/// Collects valid values for a mean.
struct RunningSum {
    double sum = 0;
    int count = 0;

    void Add(double value)
    {
        sum += value;
        ++count;
    }
};
