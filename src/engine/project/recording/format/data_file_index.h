#pragma once

#include "common/time/calendar.h"

#include <QString>

#include <cstdint>
#include <mutex>
#include <optional>

// The index file of a data file, and what a data file holds. Any thread. These take no lock but `DataAppendLock`.

class CProject;
struct BlockFormat;

/// The name of a data file's index: ".ZMI" for a ".zm" file, else ".IDX".
QString MakeDeviceDataFileName(const QString& dataFile);

/// Held while blocks and their index entries are appended, and while an index is rebuilt. Wait for no other lock
/// under it.
std::recursive_mutex& DataAppendLock(const QString& dataFile);

/// Writes the separate index file anew, adding `baseOffset` to every position; a failure leaves the old one. An empty
/// data file loses its index and gives false.
bool GetDataFileInfo(const CProject& project, const QString& dataFile, std::int64_t baseOffset = 0);
/// The same, but the windows stay painted meanwhile. Hold no lock.
bool AwaitDataFileInfo(const CProject& project, const QString& dataFile);

/// Where the block lies in the data file whose entry is at byte `indexPosition` of the index.
std::optional<std::int64_t> GetIndexedBlockPosition(const CProject& project, const QString& dataFile,
                                                    std::int64_t indexPosition);

/// The file with the index entries: the batch file itself when it has an index section.
QString IndexFileFor(const BlockFormat& format, const QString& dataFile);

enum class DataFileStatus : std::int32_t {
    Valid,
    InvalidSkipped, ///< at the start or at the end
    Corrupt,        ///< the records do not fill the file evenly, or none of the first is valid
};

struct DataFileTimes {
    std::int64_t blockCount = 0; ///< 0 when nothing could be read
    TimeRange range;             ///< of the first and last valid block
    DataFileStatus status = DataFileStatus::Valid;
};

/// Rebuilds an index that is missing, whose end is damaged, or that does not cover the data.
DataFileTimes GetDataFileTimes(const CProject& project, const QString& dataFile);
/// The same, but the windows stay painted while it does. Hold no lock.
DataFileTimes AwaitDataFileTimes(const CProject& project, const QString& dataFile);
