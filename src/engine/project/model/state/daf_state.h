#pragma once

#include "common/time/time_value.h"
#include "platform/zeroed_memory.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

/// A stretch of the reference curves of the active dynamic alarm file.
struct DAFBufferSet {
    static constexpr double NoSampleTime = -1;

    std::vector<double> times; ///< since `DAFState::baseTime`; -1 where there is no sample
    /// Per reference curve: a value slot for each sample and each checked channel.
    std::array<std::vector<std::uint8_t>, 2> values;
    bool filled = false;
};

/// The active dynamic alarm file during a measurement. The GUI thread fills one set while the alarm pass reads the
/// other.
struct DAFState {
    std::array<DAFBufferSet, 2> sets;
    int capacity = 0;     ///< samples per set
    int channelCount = 0; ///< checked channels
    int setToFill = 0;
    int setInUse = -1;
    int position = 0; ///< of the alarm pass in the set in use
    int endMark = 0;  ///< the last set plus one, once the curves have run out
    std::int64_t streamedRecords = 0;
    TimeValue baseTime = 0;
    /// For the trends: upper and lower band, as value slots, for each scan of the short-term ring and each channel.
    platform::ZeroedBytes bands;

    std::atomic<bool> checkingSuspended{false};
    std::atomic<bool> reloading{false};
    bool beingEdited = false;
};
