#pragma once

#include "engine/project/math/formula_channel.h"
#include "engine/project/model/state/recorded_data.h"

// Checkpoints keep the math state at spaced scans, so that a reader need not evaluate from the start of a section.
// Any thread; these take `DataFileLock`.

class CProject;

/// The seconds between two checkpoints; computed when not yet known.
int ComputeCheckpointSpacing(CProject& project);

/// Keeps the state after the scan at `time`, if a checkpoint is due there. True when one was added.
bool StoreScanCheckpoint(CProject& project, TimeValue time, std::int64_t position, const MathStateSet& math,
                         const RecordedChannels& channels);

/// The last checkpoint from `from` to `to`.
std::optional<FastDataAccessScanInfo> FindScanCheckpoint(CProject& project, TimeValue from, TimeValue to);
/// False when it belongs to other formulas or channels. The samples of SM and SD stay as they are.
bool RestoreScanCheckpoint(const FastDataAccessScanInfo& checkpoint, MathStateSet& math, RecordedChannels& channels);

/// After recorded data was changed: drops the checkpoints and the segment index.
void ForgetRecordedPositions(CProject& project);
