#pragma once

#include "engine/project/model/channels/channel_value.h"
#include "platform/zeroed_memory.h"

#include <array>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

/// A ring of the most recent scans. The operations are in engine/project/scan/history_buffers.h.
struct ScanHistoryBuffer {
    platform::ZeroedBytes values; ///< per scan a value slot for every channel, in channel order
    std::vector<double> times;
    std::vector<std::uint8_t> flags; ///< per scan its `BlockFlag`s
    int capacity = 0;                ///< scans; 0 when the ring is off or there is no memory for it
    int channelCount = 0;
    int writePosition = 0;
    bool wrapped = false;
    std::int64_t scansWritten = 0; ///< since the ring was last emptied
    int generation = 0;            ///< counts how often it was emptied

    std::size_t RowSize() const { return static_cast<std::size_t>(channelCount) * ValueSlotSize; }
    /// The value slots of the scan at a position below `capacity`.
    std::span<std::uint8_t> Row(int position) { return std::span(values).subspan(position * RowSize(), RowSize()); }
    std::span<const std::uint8_t> Row(int position) const
    {
        return std::span(values).subspan(position * RowSize(), RowSize());
    }
};

/// The scans that live windows and remote clients read.
struct ScanHistory {
    static constexpr int ShortTerm = 0;
    static constexpr int LongTerm = 1;
    static constexpr int SampleNextScan = -1000000;

    /// Held while the rings are rebuilt, while a scan is assembled and while they or the channels' values are read.
    mutable std::recursive_mutex lock;
    std::array<ScanHistoryBuffer, 2> rings;
    int lastLongTermScan = SampleNextScan; ///< `run.scanCount` when the long-term ring was last fed
};
