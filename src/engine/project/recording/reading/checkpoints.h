#pragma once

#include "engine/project/model/state/recorded_data.h"

// Checkpoints keep the math state at spaced scans, so that a reader need not evaluate from the start of a section.
// Any thread; these take `DataFileLock`.

class ChannelList;
class CProject;

/// The seconds between two checkpoints; computed when not yet known.
int ComputeCheckpointSpacing(CProject& project);

/// Keeps the state after the scan at `time`, if a checkpoint is due there. True when one was added.
bool StoreScanCheckpoint(CProject& project, TimeValue time, std::int64_t position, const MathStateSet& math,
                         const ChannelList& channels);

/// Puts back the last checkpoint from `from` to `to`, and gives the time and the position of its block.
std::optional<IndexInfo> RestoreScanCheckpoint(CProject& project, TimeValue from, TimeValue to, MathStateSet& math,
                                               ChannelList& channels);

/// After recorded data was changed: drops the checkpoints and the segment index.
void ForgetRecordedPositions(CProject& project);
