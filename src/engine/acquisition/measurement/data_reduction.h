#pragma once

// Which scans are saved, and their means. The thread that assembles the scan, under `history.lock`.

#include "common/time/time_value.h"

#include <cstdint>
#include <span>

class CProject;

/// Does nothing for a run that saves no means.
void AddRecordToMeans(CProject& project, std::span<const std::uint8_t> record);

/// The next means, also that of the export line, hold nothing from before the next record.
void BeginMeans(CProject& project);

/// Saves the record just built, the means so far or nothing, and begins the next automatic file when this one has its
/// number of scans.
void ReduceAndSave(CProject& project, TimeValue scheduledTime, bool startsSection);
