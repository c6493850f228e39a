#pragma once

#include <cstdint>
#include <vector>

class BlockReader;

/// The changed-value block `number` with the last value that the blocks from `first` on gave to each channel: what it
/// must hold once those blocks no longer come before it.
std::vector<std::uint8_t> WithCarriedValues(BlockReader& reader, std::int64_t first, std::int64_t number);
