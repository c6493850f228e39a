#include "engine/project/dataops/copying/range_copy.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/texts.h"
#include "engine/project/dataops/output_file.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/format/stored_values.h"
#include "engine/project/recording/reading/block_reader.h"
#include "engine/project/recording/reading/carried_values.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>

namespace {

constexpr std::int64_t BytesPerStep = 100'000;
constexpr std::int64_t BusyWindowBytes = 1'000'000;

/// Builds the block of one project from that of another.
class BlockConverter {
public:
    BlockConverter(const CProject& source, const CProject& target, const RangeCopy& copy)
        : m_from(GetBlockFormat(source, copy.sourceFile)), m_to(GetBlockFormat(target, copy.targetFile)),
          m_block(LongestBlockLength(m_to))
    {
        m_possible = m_from.changedValues == m_to.changedValues;
        for (const Channel* channel : target.layout.order) {
            const int position = channel->number - 1;
            const Channel* origin = position < std::ssize(copy.sourceChannels)
                                        ? source.channels.Find(copy.sourceChannels[position])
                                        : nullptr;
            const StoredChannel to = DescribeStoredChannel(target, *channel);
            if (origin && origin->IsStored())
                m_moves.push_back({DescribeStoredChannel(source, *origin), to});
            else if (!m_to.changedValues)
                m_block.at(to.scanOffset - 1) = StatusByte(ValueStatus::NoData);
        }
        m_possible = m_possible &&
                     std::ranges::all_of(m_moves, [](const Move& move) { return move.from.coding == move.to.coding; });
    }

    bool IsPossible() const { return m_possible; }

    /// A damaged block must not get a valid CRC: it becomes a filler, or nothing in a file that knows none.
    BlockBytes Convert(BlockBytes block)
    {
        const bool valid = !block.empty() && CheckBlockCrc(m_from, block);
        if (m_to.changedValues)
            return valid ? ConvertChangedValues(block) : Filler();
        return valid ? ConvertFixed(block) : BlockBytes();
    }

private:
    struct Move {
        StoredChannel from;
        StoredChannel to;
    };

    BlockBytes ConvertFixed(BlockBytes block)
    {
        const BlockTime time = DecodeBlockTime(m_from.indexType, block);
        EncodeBlockTime(m_to.indexType, m_block, time.time, time.flags);
        for (const Move& move : m_moves)
            std::copy_n(&block[move.from.scanOffset - 1], move.from.SlotSize(), &m_block[move.to.scanOffset - 1]);
        SealBlock(m_to, m_block);
        return m_block;
    }

    BlockBytes ConvertChangedValues(BlockBytes block)
    {
        const BlockTime time = DecodeBlockTime(m_from.indexType, block);
        ChangedValueBlockBuilder builder(m_to, m_block, time.time, time.flags);
        for (const Move& move : m_moves) {
            if (const auto slot = FindChangedValue(m_from, block, move.from.scanPosition))
                builder.Add(move.to.scanPosition, &block[*slot]);
        }
        return BlockBytes(m_block).first(builder.Finish());
    }

    BlockBytes Filler()
    {
        std::fill_n(m_block.begin(), m_to.HeaderSize(), FillerByte);
        return BlockBytes(m_block).first(m_to.HeaderSize());
    }

    const BlockFormat m_from;
    const BlockFormat m_to;
    std::vector<Move> m_moves; ///< in the target's block order
    std::vector<std::uint8_t> m_block;
    bool m_possible = false;
};

class CopyProgress {
public:
    CopyProgress(std::int64_t bytes, Flags<CopyFlag> flags) : m_total(static_cast<double>(bytes))
    {
        if (bytes > BusyWindowBytes && !flags.Has(CopyFlag::NoBusyWindow))
            m_window.emplace(text::Copy, m_total,
                             flags.Has(CopyFlag::NoCancel) ? BusyFlag::NoCancel : Flags<BusyFlag>());
    }
    bool GoesOn(std::int64_t done, std::int64_t of)
    {
        return !m_window || m_window->Update(m_total * static_cast<double>(done) / static_cast<double>(of));
    }

private:
    double m_total;
    std::optional<BusyWindow> m_window;
};

CopyResult CopyBlocks(BlockReader& reader, BlockSpan span, OutputFile& output, CopyProgress& progress)
{
    const File file = OpenFileShared(reader.Path(), OpenMode::Read);
    const std::int64_t step = std::max<std::int64_t>(BytesPerStep / reader.Format().blockLength, 1);
    for (std::int64_t number = span.first; number < span.end && output; number += step) {
        if (!progress.GoesOn(number - span.first, span.end - span.first))
            return CopyResult::Cancelled;
        const std::int64_t start = reader.Position(number);
        const std::int64_t end = reader.Position(std::min(number + step, span.end));
        if (start < 0 || end < start)
            return CopyResult::Failed;
        output.AddRange(file, start, end - start);
    }
    return CopyResult::Copied;
}

CopyResult ConvertBlocks(BlockReader& reader, BlockSpan span, BlockConverter& converter, OutputFile& output,
                         CopyProgress& progress)
{
    for (std::int64_t number = span.first; number < span.end && output; ++number) {
        if (!progress.GoesOn(number - span.first, span.end - span.first))
            return CopyResult::Cancelled;
        const BlockBytes block = reader.Block(number);
        if (block.empty() && !reader.Format().changedValues)
            return CopyResult::Failed;
        output.Add(converter.Convert(block));
    }
    return CopyResult::Copied;
}

/// Writes the first valid block of a span in a changed-value file with the values that are held there, and takes it off
/// the span.
void BeginWithHeldValues(BlockReader& reader, BlockSpan& span, std::optional<BlockConverter>& converter,
                         OutputFile& output)
{
    while (span.first < span.end && reader.ValidBlock(span.first).empty())
        ++span.first;
    if (span.first == span.end)
        return;
    const std::vector<std::uint8_t> block = WithCarriedValues(reader, 0, span.first++);
    output.Add(converter ? converter->Convert(block) : BlockBytes(block));
}

CopyResult Fail(const RangeCopy& copy, const Text& message)
{
    if (!copy.flags.Has(CopyFlag::Quiet))
        ShowMessage(text::ZelkServiceMessage, message);
    return CopyResult::Failed;
}

} // namespace

CopyResult CopyDataRange(const CProject& source, const CProject& target, const RangeCopy& copy)
{
    const BlockFormat format = GetBlockFormat(source, copy.sourceFile);
    if (format.changedValues)
        GetDataFileTimes(source, copy.sourceFile); // builds a missing index
    BlockReader reader;
    if (!reader.Open(format, copy.sourceFile))
        return Fail(copy, text::CannotOpenFile);
    OutputFile output(copy.targetFile,
                      copy.flags.Has(CopyFlag::Append) ? OutputFile::Mode::Append : OutputFile::Mode::Replace);
    if (!output)
        return Fail(copy, text::CannotOpenFile);

    const BusySection busy;
    const std::int64_t end = std::clamp<std::int64_t>(copy.blocks.end, 0, reader.Count());
    BlockSpan span{std::clamp<std::int64_t>(copy.blocks.first, 0, end), end};
    CopyProgress progress(reader.Position(span.end) - reader.Position(span.first), copy.flags);
    std::optional<BlockConverter> converter;
    if (!copy.sourceChannels.empty() && !converter.emplace(source, target, copy).IsPossible())
        return Fail(copy, text::OperationFailed);
    if (format.changedValues && span.first > 0)
        BeginWithHeldValues(reader, span, converter, output);
    const CopyResult result = converter ? ConvertBlocks(reader, span, *converter, output, progress)
                                        : CopyBlocks(reader, span, output, progress);
    if (result == CopyResult::Failed || !output.Commit())
        return Fail(copy, text::OperationFailed);

    // Readers build a missing index themselves, but would trust an old one.
    if (format.changedValues && (copy.flags.Has(CopyFlag::NoIndex) || !AwaitDataFileInfo(target, copy.targetFile)))
        RemoveFile(MakeDeviceDataFileName(copy.targetFile));
    return result;
}
