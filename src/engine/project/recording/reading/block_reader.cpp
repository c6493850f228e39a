#include "engine/project/recording/reading/block_reader.h"

#include "engine/project/recording/format/block_search.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>

bool BlockReader::Open(const BlockFormat& format, const QString& path)
{
    Close();
    m_format = format;
    m_path = path;
    const bool opened = format.blockLength >= format.TimeFieldSize() && m_data.Open(path) &&
                        (!format.changedValues || m_index.Open(IndexFileFor(format, path)));
    if (opened)
        Refresh();
    else
        Close();
    return opened;
}

void BlockReader::Close()
{
    m_data.Close();
    m_index.Close();
    m_count = 0;
}

void BlockReader::Refresh()
{
    if (!IsOpen())
        return;
    m_data.Forget();
    m_index.Forget();
    m_walkedNumber = -1;
    if (!m_format.changedValues)
        m_count = std::max<std::int64_t>(m_data.Size() - m_format.dataOffset, 0) / m_format.blockLength;
    else
        m_count = (m_format.indexOffset != 0 ? m_format.indexLength : m_index.Size()) / m_format.IndexEntryLength();
}

BlockBytes BlockReader::Block(std::int64_t number)
{
    if (number < 0 || number >= m_count)
        return {};
    if (!m_format.changedValues) {
        const BlockBytes block =
            m_data.Bytes(m_format.dataOffset + number * m_format.blockLength, m_format.blockLength);
        return std::ssize(block) == m_format.blockLength ? block : BlockBytes();
    }
    const BlockBytes block = ReadDataBlock(m_format, m_data, Position(number));
    return IsFillerBlock(m_format, block) ? BlockBytes() : block;
}

BlockBytes BlockReader::ValidBlock(std::int64_t number)
{
    const BlockBytes block = Block(number);
    return CheckBlockCrc(m_format, block) ? block : BlockBytes();
}

std::optional<std::int64_t> BlockReader::IndexedPosition(std::int64_t number)
{
    if (number >= m_count)
        return std::nullopt;
    const int length = m_format.IndexEntryLength();
    const BlockBytes entry = m_index.Bytes(m_format.indexOffset + number * length, length);
    const auto position = CheckIndexEntryCrc(m_format, entry) ? DecodeIndexPosition(m_format, entry) : std::nullopt;
    return position ? std::optional(*position + m_format.dataOffset) : std::nullopt;
}

std::int64_t BlockReader::PositionAfter(std::int64_t position)
{
    const BlockBytes block = ReadDataBlock(m_format, m_data, position);
    return block.empty() ? -1 : position + std::ssize(block);
}

std::int64_t BlockReader::Position(std::int64_t number)
{
    if (number < 0 || number > m_count)
        return -1;
    if (!m_format.changedValues)
        return m_format.dataOffset + number * m_format.blockLength;
    if (const auto position = IndexedPosition(number))
        return *position;

    // A damaged entry costs no block: it lies where the one before it ends.
    std::int64_t known = number;
    std::optional<std::int64_t> position;
    for (; known > 0 && known != m_walkedNumber && !(position = IndexedPosition(known)); --known) {
    }
    m_walkedPosition = position.value_or(known == m_walkedNumber ? m_walkedPosition : m_format.dataOffset);
    for (; known < number; ++known)
        m_walkedPosition = PositionAfter(m_walkedPosition);
    m_walkedNumber = number;
    return m_walkedPosition;
}

std::int64_t BlockReader::FindTime(TimeValue time, BlockSpan within)
{
    std::int64_t low = within.first;
    std::int64_t high = std::min(within.end, m_count);
    while (low < high) {
        const std::int64_t middle = low + (high - low) / 2;
        std::int64_t valid = middle;
        BlockBytes block;
        while (valid < high && (block = ValidBlock(valid)).empty())
            ++valid;
        if (valid < high && DecodeBlockTime(m_format.indexType, block).time < time)
            low = valid + 1;
        else
            high = middle;
    }
    return low;
}

BlockSpans BlockReader::FindSpans(TimeValue from, TimeValue until, BlockSpan within)
{
    BlockSpans spans;
    std::optional<bool> inside;
    const std::int64_t end = std::min(within.end, m_count);
    for (std::int64_t number = within.first; number < end; ++number) {
        const BlockBytes block = Block(number);
        if (block.empty())
            continue;
        const TimeValue time = DecodeBlockTime(m_format.indexType, block).time;
        const bool wanted = time >= from && time < until;
        if (inside == wanted || !CheckBlockCrc(m_format, block))
            continue;
        if (wanted)
            spans.push_back({inside ? number : within.first, end});
        else if (inside)
            spans.back().end = number;
        inside = wanted;
    }
    return spans;
}

std::int64_t BlockReader::FindPosition(std::int64_t position)
{
    std::int64_t low = 0;
    for (std::int64_t high = m_count; low < high;) {
        const std::int64_t middle = low + (high - low) / 2;
        const std::int64_t found = Position(middle);
        if (found >= 0 && found < position)
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}
