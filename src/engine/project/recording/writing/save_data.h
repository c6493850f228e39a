#pragma once

#include "engine/project/model/channels/channel_value.h"

#include <cstdint>

// From scan records to save requests. The measurement thread while the project runs, else whoever holds it off.
//
// The scan assembly builds each record in `recording.blocks` at `recording.usedLength`. Whatever the format of the
// file, a record is the time as a double, the flag byte, a value slot for each stored channel in the order of
// `layout.order`, and room for the CRC if the project has that option.

class CProject;

inline constexpr int ScanRecordHeaderSize = 9;

/// Where the value slot of a scan position begins in a record.
constexpr int ScanRecordSlot(int scanPosition)
{
    return ScanRecordHeaderSize + scanPosition * ValueSlotSize;
}

struct SaveOptions {
    bool flush = false;   ///< hand over what was collected; there is no new record
    bool force = false;   ///< hand over now, with the new record
    bool reduced = false; ///< save `recording.meanBlock` in place of the collected records
};

/// Commits the new record, and hands the collected ones to the save manager when their buffer is full. Never throws.
void SaveData(CProject& project, SaveOptions options = {});

/// Saves `recording.meanBlock` by itself, behind the records collected so far. The record that is being assembled
/// stays.
void SaveMeanRecord(CProject& project);

/// Adds the new record as a changed-value block to those collected, and returns its length. With `reduced` it is made
/// of all channels of the mean record.
int BuildChangedValueBlock(CProject& project, bool reduced);

/// Hands the collected changed-value blocks and their index entries to the save manager.
void FlushChangedValueBlocks(CProject& project, bool onlySecondCopy = false);
