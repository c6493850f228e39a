#include "engine/project/recording/format/block_search.h"

#include "common/binary_io.h"
#include "engine/project/recording/format/file_window.h"
#include "engine/project/scan/time_base.h"

namespace {

bool IsPlausibleHeader(const BlockFormat& format, BlockBytes block)
{
    const int timeSize = format.TimeFieldSize();
    if (std::ssize(block) < (format.changedValues ? format.HeaderSize() : timeSize))
        return false;
    if (format.changedValues &&
        (block[timeSize] != 0 || LoadLe<std::uint16_t>(&block[timeSize + 1]) > format.channelCount))
        return false;
    const TimeValue time = DecodeBlockTime(format.indexType, block).time;
    const TimeValue earliest = format.indexType == IndexType::Relative ? 0 : 1;
    return format.indexType == IndexType::NoTime || (time >= earliest && time <= LatestBlockTime);
}

} // namespace

BlockBytes ReadDataBlock(const BlockFormat& format, FileWindow& file, std::int64_t position)
{
    const BlockBytes bytes = file.Bytes(position, LongestBlockLength(format));
    const int length = GetBlockLength(format, bytes);
    return length >= format.TimeFieldSize() && length <= std::ssize(bytes) ? bytes.first(length) : BlockBytes();
}

bool IsBlockAt(const BlockFormat& format, FileWindow& file, std::int64_t position)
{
    const BlockBytes bytes = file.Bytes(position, LongestBlockLength(format));
    return IsPlausibleHeader(format, bytes) && CheckBlockCrc(format, bytes);
}

std::optional<std::int64_t> FindBlockAfter(const BlockFormat& format, FileWindow& file, std::int64_t damaged)
{
    // Mostly the damage has left the length alone, and then no chance hit inside the block can mislead.
    const std::int64_t end = damaged + std::ssize(ReadDataBlock(format, file, damaged));
    if (!format.changedValues && end > damaged && IsBlockAt(format, file, end))
        return end;
    const std::int64_t size = file.Size();
    for (std::int64_t position = damaged + 1; position < size && !file.HasFailed(); ++position) {
        if (IsBlockAt(format, file, position))
            return position;
    }
    return std::nullopt;
}
