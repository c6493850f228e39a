#include "engine/project/recording/reading/clock_set_back.h"

#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace {

constexpr std::int64_t Samples = 32;

/// Nothing for an invalid block.
using TimeOfBlock = std::function<std::optional<TimeValue>(std::int64_t)>;

struct Stamp {
    std::int64_t number;
    TimeValue time;
};

/// `late` is the first in the file. Gives the earliest and the latest time between the two.
TimeRange NarrowDown(Stamp late, Stamp early, const TimeOfBlock& timeOf)
{
    while (early.number - late.number > 1) {
        const std::int64_t middle = std::midpoint(late.number, early.number);
        const std::optional<TimeValue> time = timeOf(middle);
        if (!time)
            break;
        (*time >= late.time ? late : early) = {middle, *time};
    }
    return {early.time, late.time};
}

/// The times from and to which the clock went back.
std::optional<TimeRange> FindRepeatedTimes(BlockSpan within, const TimeOfBlock& timeOf)
{
    std::optional<Stamp> before;
    for (std::int64_t sample = 0; within.end > within.first && sample <= Samples; ++sample) {
        const std::int64_t number = within.first + (within.end - 1 - within.first) * sample / Samples;
        const std::optional<TimeValue> time = timeOf(number);
        if (!time)
            continue;
        if (before && *time < before->time)
            return NarrowDown(*before, {number, *time}, timeOf);
        before = {number, *time};
    }
    return std::nullopt;
}

} // namespace

TimeRange WidenBySetBacks(const CProject& project, const QString& dataFile, TimeRange range)
{
    TimeRange widened{std::min(range.first, range.last), std::max(range.first, range.last)};
    BlockReader blocks;
    if (!blocks.Open(GetBlockFormat(project, dataFile), dataFile))
        return widened;
    const auto timeOf = [&blocks](std::int64_t number) -> std::optional<TimeValue> {
        const BlockBytes block = blocks.ValidBlock(number);
        const TimeValue time = block.empty() ? 0 : DecodeBlockTime(blocks.Format().indexType, block).time;
        return time > 0 ? std::optional(time) : std::nullopt;
    };
    for (const BlockSpan end : {BlockSpan{0, blocks.FindTime(widened.first + 2 * RepeatedSeconds)},
                                BlockSpan{blocks.FindTime(widened.last - 2 * RepeatedSeconds), blocks.Count()}}) {
        // A greater step is a damaged time, or a clock that was plainly wrong.
        const std::optional<TimeRange> repeated = FindRepeatedTimes(end, timeOf);
        if (repeated && repeated->last - repeated->first <= RepeatedSeconds)
            widened = {std::min(widened.first, repeated->first), std::max(widened.last, repeated->last)};
    }
    return widened;
}

BlockSpan FindEnclosingBlocks(RecordedDataReader& reader, TimeRange range)
{
    const auto timeOf = [&reader](std::int64_t number) {
        return reader.SeekBlock(number) ? reader.UpcomingTime() : std::nullopt;
    };
    const auto blocksAt = [&](TimeValue time) {
        const BlockSpan near{reader.FindTime(time - RepeatedSeconds), reader.FindTime(time + RepeatedSeconds)};
        const std::int64_t exact = reader.FindTime(time);
        return FindRepeatedTimes(near, timeOf) ? near : BlockSpan{exact, exact};
    };
    return {blocksAt(range.first).first, blocksAt(range.last).end};
}
