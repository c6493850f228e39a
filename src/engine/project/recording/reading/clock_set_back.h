#pragma once

#include "common/time/calendar.h"
#include "engine/project/recording/reading/block_span.h"

#include <QString>

class BlockReader;
class CProject;
class RecordedBlocks;

// Where the clock was set back inside a recording, as by the end of summer time. It is found by a few samples, so a
// step of only some minutes may go unnoticed. Any thread.

/// So far from a time, the same time may have been recorded again.
inline constexpr double RepeatedSeconds = SecondsPerHour + SecondsPerMinute;

/// How far from a time a file with these first and last scans may hold it again, and at least `RepeatedSeconds`. Reads
/// nothing.
double FurthestSetBack(const CProject& project, TimeRange ends, std::int64_t blockCount);

/// `range`, in order, and widened to the earliest and the latest time of a file whose clock was set back, however far.
/// The first and the last scan of such a file may not enclose the others.
TimeRange WidenBySetBacks(const CProject& project, const QString& dataFile, TimeRange range);

/// The earliest and the latest time of all these blocks.
TimeRange FindRecordedTimes(const CProject& project, const RecordedBlocks& recorded);

/// Of these blocks of a file with these first and last scans, a part that holds all of a time range.
BlockSpan FindPartAround(BlockReader& blocks, BlockSpan within, TimeRange ends, TimeRange range);

/// The first block of the file that is not earlier than `time`: of a time that it holds twice, the first pass.
std::int64_t FindFirstPass(BlockReader& blocks, TimeValue time);

/// The least span that holds every block from `range.first` on and before `range.last`, of both passes.
BlockSpan FindEnclosingBlocks(RecordedBlocks& recorded, TimeRange range);
/// A block at `time` or soon after it, in whichever pass has one; `Count()` when there is none.
std::int64_t FindNearestPass(RecordedBlocks& recorded, TimeValue time);
