#pragma once

#include "common/flags.h"
#include "common/shared_value.h"
#include "common/time/time_value.h"

#include <QString>

#include <cstdint>
#include <vector>

enum class BlockFlag : std::uint8_t;

/// The scans on their way to the data file. The measurement thread's while the project runs.
struct RecordingState {
    std::vector<std::uint8_t> blocks; ///< room for ten seconds of scan records
    int scanRecordLength = 0;         ///< in `blocks`: 9, 5 for each stored channel, 2 with CRC
    int usedLength = 0;               ///< bytes of committed records; the next one is assembled here
    int handedOver = 0;               ///< bytes at the start that went to the previous automatic file

    std::vector<std::uint8_t> meanBlock; ///< one record of means
    std::vector<double> meanSums;        ///< by scan position
    std::vector<int> meanCounts;         ///< by scan position

    // Collected in `SaveMode::ChangedValues`.
    std::vector<std::uint8_t> changedValueBlocks;
    std::vector<std::uint8_t> indexEntries;
    QString changedValueFile; ///< for which the last block was made; the first in another one has every channel
    QString changedValueCopy; ///< the second copy that the blocks are for, if there is one

    TimeValue intervalStart = 0;             ///< of the saving interval that runs
    bool isRowDue = false;                   ///< an interval is over, and nothing saved for it yet
    SharedValue<TimeValue> lastSaveTime = 0; ///< of the last scan that the data reduction let through
    int forcedSaves = 0;                     ///< scans still to be saved on a user's request
    Flags<BlockFlag> unsavedFlags = {};      ///< of scans that were left out; the next one that is saved has them
    bool imageAlarmWasOn = false;            ///< for saving images on alarms
    /// What `run.current` of each channel has is in the data file; the next scan moves it to `run.lastSaved`.
    bool currentIsSaved = false;
};
