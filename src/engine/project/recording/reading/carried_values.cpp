#include "engine/project/recording/reading/carried_values.h"

#include "engine/project/recording/reading/block_reader.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>
#include <array>

std::vector<std::uint8_t> WithCarriedValues(BlockReader& reader, std::int64_t first, std::int64_t number)
{
    const BlockFormat& format = reader.Format();
    std::vector<std::optional<std::array<std::uint8_t, ValueSlotSize>>> values(format.channelCount);
    int missing = format.channelCount;
    for (std::int64_t earlier = number; earlier >= first && missing > 0; --earlier) {
        const BlockBytes block = reader.ValidBlock(earlier);
        for (int position = 0; position < format.channelCount; ++position) {
            if (const auto slot = values[position] ? std::nullopt : FindChangedValue(format, block, position)) {
                std::copy_n(&block[*slot], ValueSlotSize, values[position].emplace().begin());
                --missing;
            }
        }
    }

    const BlockTime time = DecodeBlockTime(format.indexType, reader.Block(number));
    std::vector<std::uint8_t> block(LongestBlockLength(format));
    ChangedValueBlockBuilder builder(format, block, time.time, time.flags);
    for (int position = 0; position < format.channelCount; ++position) {
        if (values[position])
            builder.Add(position, values[position]->data());
    }
    block.resize(builder.Finish());
    return block;
}
