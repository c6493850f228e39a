#include "engine/project/recording/format/block_format.h"

#include "common/binary_io.h"
#include "common/files/paths.h"
#include "common/numbers/crc16.h"
#include "common/numbers/numeric.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>
#include <bit>
#include <climits>

namespace {

constexpr std::uint32_t SectionStartBit = 0x80000000;

int PresenceBitsSize(int channelCount)
{
    return (channelCount + CHAR_BIT - 1) / CHAR_BIT;
}

/// Among the first `bitCount`.
int CountSetBits(const std::uint8_t* bits, int bitCount)
{
    int count = 0;
    for (; bitCount >= CHAR_BIT; bitCount -= CHAR_BIT)
        count += std::popcount(*bits++);
    return bitCount == 0 ? count : count + std::popcount(*bits & ((1u << bitCount) - 1));
}

bool HasDoubleTime(IndexType type)
{
    return GetRawValueSize(type) == sizeof(double);
}

} // namespace

BlockFormat GetBlockFormat(const CProject& project)
{
    const DataFormat& format = project.settings.format;
    return {.indexType = format.indexType,
            .changedValues = format.saveMode == SaveMode::ChangedValues,
            .hasCrc = format.blockCrc,
            .checkCrc = format.blockCrc && !IsMasterControlOn(),
            .blockLength = project.layout.blockLength,
            .channelCount = project.layout.storedChannelCount,
            .dataOffset = project.recorded.dataOffset,
            .indexOffset = project.recorded.indexOffset,
            .indexLength = project.recorded.indexLength};
}

BlockFormat GetBlockFormat(const CProject& project, const QString& path)
{
    BlockFormat format = GetBlockFormat(project);
    const QString extension = GetFileExtension(path).toUpper();
    if (format.changedValues && extension != u"DAT" && extension != u"BAF" && extension != u"ZM") {
        format.changedValues = false;
        format.blockLength = project.layout.recordLength;
    }
    if (extension != u"BAF")
        format.indexOffset = format.indexLength = 0;
    if (extension == u"REF" || extension == u"REF2" || extension == u"ZM")
        format.dataOffset = 0;
    return format;
}

void EncodeBlockTime(IndexType type, WritableBlock block, TimeValue time, Flags<BlockFlag> flags)
{
    if (HasDoubleTime(type)) {
        StoreLe(block.data(), time);
        block[sizeof time] = flags.Raw();
        return;
    }
    const std::uint32_t seconds = static_cast<std::uint32_t>(TruncateToInt64(time)) & ~SectionStartBit;
    StoreLe(block.data(), flags.Has(BlockFlag::SectionStart) ? seconds | SectionStartBit : seconds);
}

void StoreBlockCrc(WritableBlock block)
{
    const std::size_t covered = block.size() - BlockCrcSize;
    StoreLe(block.data() + covered, ComputeCrc16(block.data(), covered));
}

bool HasValidCrc(BlockBytes block)
{
    if (block.size() <= BlockCrcSize)
        return false;
    const std::size_t covered = block.size() - BlockCrcSize;
    return LoadLe<std::uint16_t>(block.data() + covered) == ComputeCrc16(block.data(), covered);
}

void SealBlock(const BlockFormat& format, WritableBlock block)
{
    const int length = GetBlockLength(format, block);
    if ((format.hasCrc || format.changedValues) && length > BlockCrcSize && length <= std::ssize(block))
        StoreBlockCrc(block.first(length));
}

bool IsCrcChecked(const BlockFormat& format)
{
    return format.checkCrc && (format.changedValues || HasDoubleTime(format.indexType));
}

bool CheckBlockCrc(const BlockFormat& format, BlockBytes block)
{
    const int length = GetBlockLength(format, block);
    if (length <= 0 || length > std::ssize(block))
        return false;
    return !IsCrcChecked(format) || HasValidCrc(block.first(length));
}

std::optional<BlockHeader> ParseBlockHeader(const BlockFormat& format, BlockBytes block)
{
    const int headerSize = format.HeaderSize();
    if (std::ssize(block) < headerSize)
        return std::nullopt;
    BlockHeader header;
    header.channelCount = std::min<int>(LoadLe<std::uint16_t>(&block[format.TimeFieldSize() + 1]), format.channelCount);
    header.presenceBitsSize = PresenceBitsSize(header.channelCount);
    if (std::ssize(block) < headerSize + header.presenceBitsSize)
        return std::nullopt;
    header.presentCount = CountSetBits(block.data() + headerSize, header.channelCount);
    return header;
}

int GetBlockLength(const BlockFormat& format, BlockBytes block)
{
    if (!format.changedValues)
        return format.blockLength;
    if (IsFillerBlock(format, block))
        return format.HeaderSize();
    const auto header = ParseBlockHeader(format, block);
    if (!header)
        return 0;
    return format.HeaderSize() + header->presenceBitsSize + header->presentCount * ValueSlotSize + BlockCrcSize;
}

int LongestBlockLength(const BlockFormat& format)
{
    if (!format.changedValues)
        return format.blockLength;
    return format.HeaderSize() + PresenceBitsSize(format.channelCount) + format.channelCount * ValueSlotSize +
           BlockCrcSize;
}

bool IsFillerBlock(const BlockFormat& format, BlockBytes block)
{
    return format.changedValues && std::ssize(block) >= format.HeaderSize() &&
           std::ranges::all_of(block.first(format.HeaderSize()), [](std::uint8_t byte) { return byte == FillerByte; });
}

std::optional<int> FindChangedValue(const BlockFormat& format, BlockBytes block, int scanPosition)
{
    const auto header = ParseBlockHeader(format, block);
    if (!header || scanPosition < 0 || scanPosition >= header->channelCount)
        return std::nullopt;
    const std::uint8_t* bits = block.data() + format.HeaderSize();
    if ((bits[scanPosition / CHAR_BIT] >> scanPosition % CHAR_BIT & 1) == 0)
        return std::nullopt;
    const int offset =
        format.HeaderSize() + header->presenceBitsSize + CountSetBits(bits, scanPosition) * ValueSlotSize;
    return offset + ValueSlotSize <= std::ssize(block) ? std::optional(offset) : std::nullopt;
}

ChangedValueBlockBuilder::ChangedValueBlockBuilder(const BlockFormat& format, WritableBlock buffer, TimeValue time,
                                                   Flags<BlockFlag> flags)
    : m_buffer(buffer), m_channelCount(format.channelCount), m_headerSize(format.HeaderSize()),
      m_valuesStart(m_headerSize + PresenceBitsSize(m_channelCount)), m_length(m_valuesStart)
{
    std::ranges::fill(m_buffer.first(m_valuesStart), 0);
    EncodeBlockTime(format.indexType, m_buffer, time, flags);
}

void ChangedValueBlockBuilder::Add(int scanPosition, const std::uint8_t* valueSlot)
{
    m_buffer[m_headerSize + scanPosition / CHAR_BIT] |= 1 << scanPosition % CHAR_BIT;
    std::memcpy(&m_buffer[m_length], valueSlot, ValueSlotSize);
    m_length += ValueSlotSize;
}

int ChangedValueBlockBuilder::Finish()
{
    if (m_length == m_valuesStart)
        m_length = m_headerSize;
    else
        StoreLe(&m_buffer[m_headerSize - sizeof(std::uint16_t)], static_cast<std::uint16_t>(m_channelCount));
    m_length += BlockCrcSize;
    StoreBlockCrc(m_buffer.first(m_length));
    return m_length;
}

void EncodeIndexEntry(const BlockFormat& format, WritableBlock entry, BlockBytes block, std::int64_t position)
{
    const int timeSize = format.TimeFieldSize();
    std::ranges::copy(block.first(timeSize), entry.begin());
    entry[timeSize] = 0;
    StoreLe(&entry[timeSize + 1], position);
    StoreBlockCrc(entry.first(format.IndexEntryLength()));
}

bool CheckIndexEntryCrc(const BlockFormat& format, BlockBytes entry)
{
    return std::ssize(entry) >= format.IndexEntryLength() && HasValidCrc(entry.first(format.IndexEntryLength()));
}

std::optional<std::int64_t> DecodeIndexPosition(const BlockFormat& format, BlockBytes entry)
{
    if (std::ssize(entry) < format.IndexEntryLength() ||
        std::ranges::all_of(entry.first(format.TimeFieldSize()), [](std::uint8_t byte) { return byte == 0; }))
        return std::nullopt;
    const auto position = LoadLe<std::int64_t>(&entry[format.TimeFieldSize() + 1]);
    constexpr std::int64_t LargestPosition = std::int64_t{1} << 60;
    return position >= 0 && position < LargestPosition ? std::optional(position) : std::nullopt;
}
