#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <vector>

/// A ring of the most recent scans.
struct ScanHistoryBuffer {
    std::vector<std::uint8_t> values; ///< per scan a value slot for every channel, in channel order
    std::vector<double> times;
    std::vector<std::uint8_t> flags; ///< per scan its `BlockFlag`s
    int capacity = 0;                ///< scans
    int writePosition = 0;
    bool wrapped = false;
    int scansWritten = 0; ///< since the ring was last emptied
};

/// The scans that live windows and remote clients read.
struct ScanHistory {
    static constexpr int ShortTerm = 0;
    static constexpr int LongTerm = 1;
    static constexpr int SampleNextScan = -1000000;

    /// Held while the rings are rebuilt, while a scan is assembled and while they are read.
    std::recursive_mutex lock;
    std::array<ScanHistoryBuffer, 2> rings;
    int lastLongTermScan = SampleNextScan; ///< `run.scanCount` when the long-term ring was last fed
};
