#pragma once

#include "common/time/calendar.h"
#include "engine/project/recording/reading/block_span.h"

#include <QString>

class CProject;
class RecordedDataReader;

// Where the end of summer time has set the clock back inside a recording. It is found by a few samples, so a step of
// only some minutes may go unnoticed. Any thread.

/// So far from a time, the same time may have been recorded again.
inline constexpr double RepeatedSeconds = SecondsPerHour + SecondsPerMinute;

/// `range`, in order, and widened to the earliest and the latest time of a file whose clock was set back near one of
/// its ends. The first and the last scan of such a file do not enclose the others.
TimeRange WidenBySetBacks(const CProject& project, const QString& dataFile, TimeRange range);

/// From the first block at or after `range.first` to the one at or after `range.last`; but where the clock was set
/// back near one of them, far enough to hold both passes. Seek the reader afterwards.
BlockSpan FindEnclosingBlocks(RecordedDataReader& reader, TimeRange range);
