#pragma once

struct BatchInfo;
struct BatchSessionInfo;

/// Packs a batch that has ended and enters it in the session's database; where either cannot be reached, it is left
/// in the alternative saving folder to be brought home. False when it must be tried again, which the message log
/// is told once. The batch's data file stays. GUI thread.
bool FileEndedBatch(const BatchSessionInfo& session, BatchInfo& batch);
