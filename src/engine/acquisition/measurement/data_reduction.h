#pragma once

// Which scans are saved, and their means. The thread that assembles the scan, under `history.lock`.

#include "common/time/time_value.h"

#include <cstdint>
#include <span>

class CProject;

/// The next means, also that of the export line, hold nothing from before the next record.
void BeginMeans(CProject& project);
/// The same after a pause. The next mean is one of a whole interval again.
void ResumeMeans(CProject& project);

/// Saves the record just built, the means so far or nothing, and begins the next automatic file when this one has its
/// number of scans.
void ReduceAndSave(CProject& project, std::span<std::uint8_t> record, TimeValue scheduledTime, bool startsSection);

/// The means of the scans that the next mean would hold, if there are any.
void SaveMeansSoFar(CProject& project);
