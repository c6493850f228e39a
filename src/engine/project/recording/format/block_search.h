#pragma once

#include "engine/project/recording/format/block_format.h"

// Finding blocks in a data file without its index, also where it is damaged.

class FileWindow;

/// A recording's first time is above 0 and its last one above the first of these; neither is above the second.
inline constexpr TimeValue EarliestLastTime = 1e6;
inline constexpr TimeValue LatestBlockTime = 5e10;

/// A clock value must lie after `earliest`; relative times begin with 0.
inline bool IsPlausibleBlockTime(const BlockFormat& format, TimeValue time, TimeValue earliest = 0)
{
    return (format.indexType == IndexType::Relative ? time >= 0 : time > earliest) && time <= LatestBlockTime;
}

/// The block or filler that begins at this byte, unchecked. Empty when the file ends before it does.
BlockBytes ReadDataBlock(const BlockFormat& format, FileWindow& file, std::int64_t position);

/// Whether a valid block begins at this byte. As one CRC in 65,536 is right by chance, its header must make sense too.
bool IsBlockAt(const BlockFormat& format, FileWindow& file, std::int64_t position);

/// The first valid block after the damaged one at this byte.
std::optional<std::int64_t> FindBlockAfter(const BlockFormat& format, FileWindow& file, std::int64_t damaged);
