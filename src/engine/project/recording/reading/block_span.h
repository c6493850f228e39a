#pragma once

#include <cstdint>
#include <limits>
#include <vector>

/// Blocks of a data file by their 0-based numbers, without `end`.
struct BlockSpan {
    std::int64_t first = 0;
    std::int64_t end = std::numeric_limits<std::int64_t>::max();
};

/// In rising order. A time range has more than one where the clock was set back.
using BlockSpans = std::vector<BlockSpan>;
