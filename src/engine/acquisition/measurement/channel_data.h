#pragma once

#include "common/flags.h"
#include "common/time/time_value.h"

#include <cstdint>
#include <span>

class CProject;
enum class BlockFlag : std::uint8_t;

/// Computes the channels from their `run.scanValue`, tests triggers and alarms, and enters the scan into the history.
/// The values of MATHSAVE channels go into `record`. Measurement thread, under `history.lock`. Never throws.
void MakeChannelData(CProject& project, std::span<std::uint8_t> record, TimeValue time, Flags<BlockFlag> flags);

/// For a scan that became the first of a new file after it was computed: the functions, which have started anew, count
/// it as a reader will. The channels keep their values.
void FeedRestartedFunctions(CProject& project, TimeValue time);
