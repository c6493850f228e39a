#pragma once

#include "common/time/time_value.h"

#include <cstdint>
#include <span>

class ChannelList;
class CProject;

/// The alarm pass: moves every alarm level of the project through its states, by the channels' `run.current`, and logs,
/// lists and acts on each change. `values` is the scan's row of value slots in channel order; each status byte gets the
/// channel's most important level. The bands of a dynamic alarm file are stored at the write position of the short-term
/// ring, so call it before the ring moves on. Skips a scan that is to be discarded, and those before the start trigger.
/// The time of a pause belongs to no alarm: `afterPause` is for the first scan behind one.
///
/// Measurement thread, with or without `history.lock`. Allocates only when an alarm comes or goes.
void CheckChannelAlarms(CProject& project, TimeValue scanTime, std::span<std::uint8_t> values, bool afterPause = false);

/// For a loop over all levels that are on: has the memory of those behind the position brought to the processor.
void FetchAlarmLevels(const ChannelList& channels, int position);

/// The clock was set: the delays that are running keep the time they have left. Measurement thread.
void ShiftAlarmDelays(CProject& project, double jump);
