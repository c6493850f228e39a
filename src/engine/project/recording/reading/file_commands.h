#pragma once

#include "engine/devices/device_hooks.h"
#include "engine/project/recording/reading/recorded_data_reader.h"

// Recorded data through `ProcessDeviceCommand`. The commands are a front to `RecordedDataReader`, which is the
// shorter and faster way for code that does not hold a command block anyway.
//
//   SELECT_AUTOFILE  read the automatic files from `rangeStart` to `rangeEnd` at the next OPEN
//   OPEN, REREAD     `fileName` (empty: the data file); reads the block at `time` (0: the first), or block `time`
//   READ             checks the block that was read: `blockValid`, `blockTime`, `startsSection`
//   GET_VALUE        of `channel`, into `value` and `valueStatus`
//   READ_NEXT, READ_PREVIOUS, REWIND  read another block
//   SEEK_TIME        on its own: `time` becomes that of the last block not after it
//   PUT_VALUE, WRITE change the block in `buffer`, and write it
//   CREATE, CLOSE_WRITE  a file to write fixed blocks to

/// The part of a command block that the file commands use.
struct RecordedDataState {
    static constexpr std::int64_t AtCurrentPosition = -1;

    // Set by the caller.
    bool writable = false;          ///< OPEN: keep other writers out; CREATE: empty the file instead of appending
    bool rescanAutoFiles = false;   ///< OPEN
    bool orFirstAutoFile = false;   ///< OPEN: in place of a missing file
    bool byBlockNumber = false;     ///< OPEN, REREAD, REWIND: `time` is a 0-based block number
    bool relative = false;          ///< REWIND: counted from the current block
    bool toSavedPosition = false;   ///< REWIND
    bool oneFileMore = false;       ///< SELECT_AUTOFILE: also the file after the range
    QStringList nameFilter;         ///< SELECT_AUTOFILE: only these name parts
    std::int64_t skipBlocks = 0;    ///< READ_NEXT
    std::int64_t savedPosition = 0; ///< where WRITE writes
    int channel = 0;                ///< GET_VALUE, PUT_VALUE: 1-based
    std::uint8_t valueStatus = 0;

    // Answers.
    std::vector<std::uint8_t> buffer; ///< the block
    bool blockValid = false;
    TimeValue blockTime = 0;
    bool startsSection = false;
    bool fileChanged = false;     ///< the last move went into another file
    bool fromLastValue = false;   ///< GET_VALUE: the block does not hold the channel
    std::int64_t blockNumber = 0; ///< 0-based, over all selected files
    std::int64_t position = 0;    ///< of the block in its file
    std::int64_t nextPosition = 0;

    // The commands' own.
    std::optional<ReadOptions> selection;
    std::int64_t startBlock = 0; ///< the block at `rangeStart`, from which block numbers given to OPEN count
    std::unique_ptr<RecordedDataReader> reader;
    platform::File output;
    BlockFormat outputFormat;
};

/// The block's state; made on first use.
RecordedDataState& RecordedStateOf(DeviceCommandBlock& block);

/// Serves the file commands. The application connects one at start-up.
class ProjectDataCommands final : public RecordedDataCommands {
public:
    void Process(DeviceCommandBlock& block) override;
};

enum class ScanMode : std::int32_t {
    Evaluated,      ///< with zero corrections and formulas
    StoredZeroMath, ///< as stored; MATH channels are 0
    Stored,         ///< as stored; MATH channels are left alone
};

/// Puts the scan that the block has read into `recorded` of the project's channels, under `DataFileLock`, and into
/// `values`, a value slot for each channel, when that is not empty. Never throws.
void GetRecordedScan(CProject& project, DeviceCommandBlock& block, std::span<std::uint8_t> values = {},
                     ScanMode mode = ScanMode::Evaluated);
