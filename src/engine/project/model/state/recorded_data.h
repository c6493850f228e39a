#pragma once

#include "common/flags.h"
#include "common/shared_value.h"
#include "common/time/calendar.h"
#include "common/time/time_value.h"
#include "engine/project/model/scan_layout.h"
#include "engine/project/model/state/math_state.h"

#include <cstdint>
#include <map>
#include <vector>

/// Where a recording section begins in the data file.
struct IndexInfo {
    TimeValue time = 0;
    std::int64_t position = 0;
};

/// How far a data file has been searched for section starts, so that only what was appended need be read.
struct SearchedSections {
    std::int64_t blockCount = 0;
    IndexInfo lastBlock; ///< tells whether the blocks before it are still the same
    std::vector<IndexInfo> segments;
};

/// A checkpoint: the math state at a recorded scan, so that reading on from there needs no look back.
struct FastDataAccessScanInfo {
    TimeValue time = 0;
    std::int64_t position = 0;
    MathStateSet math;
    std::vector<ScanChannelInfo> decodedValues; ///< by channel position
    std::vector<ScanChannelInfo> values;
};

/// What a project knows of the data it has recorded. Under `DataFileLock`.
struct RecordedData {
    TimeRange fileRange;  ///< first and last scan of `files.dataFile`
    TimeRange totalRange; ///< over all automatic files
    std::int64_t blockCount = 0;

    // Not 0 only inside a batch file. Read without the lock.
    SharedValue<std::int64_t> dataOffset;
    SharedValue<std::int64_t> indexOffset;
    SharedValue<std::int64_t> indexLength;

    std::vector<IndexInfo> segments;                           ///< in time order
    mutable std::map<QString, SearchedSections> searchedFiles; ///< a cache, by path
    Flags<BlockFlag> lastBlockFlags;                           ///< of the block whose time was decoded last

    std::vector<FastDataAccessScanInfo> checkpoints;
    int checkpointSpacing = 0; ///< seconds; 0 until computed

    TimeValue referenceTime = 0; ///< relative times count from it
    TimeRange printRange;        ///< set by a window before it prints; read by the text tokens
};
