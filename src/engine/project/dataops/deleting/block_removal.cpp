#include "engine/project/dataops/deleting/block_removal.h"

#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/texts.h"
#include "engine/project/dataops/output_file.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/block_reader.h"
#include "engine/project/recording/reading/carried_values.h"
#include "engine/project/scan/time_base.h"

#include <algorithm>
#include <array>

namespace {

void MarkBlockAsStart(const BlockFormat& format, WritableBlock block)
{
    const BlockTime time = DecodeBlockTime(format.indexType, block);
    EncodeBlockTime(format.indexType, block, time.time, time.flags | BlockFlag::SectionStart);
    SealBlock(format, block);
}

/// In pieces, between which the user can cancel.
void KeepRange(const File& file, std::int64_t from, std::int64_t to, OutputFile& output, const WorkReport& report)
{
    constexpr std::int64_t PieceSize = 4'000'000;
    for (; output && from < to; from += PieceSize) {
        report(static_cast<double>(from) / static_cast<double>(file.Size()));
        output.AddRange(file, from, std::min(PieceSize, to - from));
    }
}

/// Writes what follows the cut, up to and with the first valid block. Returns where the rest begins.
std::int64_t WriteSeam(BlockReader& reader, const File& file, BlockSpan cut, bool markStart, OutputFile& output)
{
    const BlockFormat& format = reader.Format();
    const std::int64_t start = reader.Position(cut.end);
    for (std::int64_t number = cut.end; number < reader.Count(); ++number) {
        const std::int64_t position = reader.Position(number);
        const BlockBytes stored = reader.ValidBlock(number);
        if (stored.empty())
            continue;
        std::vector<std::uint8_t> block(stored.begin(), stored.end());
        const std::int64_t end = position + std::ssize(block);
        if (format.changedValues)
            block = WithCarriedValues(reader, cut.first, number);
        if (markStart && format.indexType == IndexType::Double)
            MarkBlockAsStart(format, block);
        output.AddRange(file, start, position - start);
        output.Add(block);
        return end;
    }
    return start;
}

/// Between two cuts there is a valid block, or they would be one.
void KeepOthers(BlockReader& reader, const File& file, const BlockSpans& cuts, bool markStart, OutputFile& output,
                const WorkReport& report)
{
    std::int64_t rest = 0;
    for (const BlockSpan& cut : cuts) {
        KeepRange(file, rest, reader.Position(cut.first), output, report);
        if (cut.end >= reader.Count())
            return;
        rest = WriteSeam(reader, file, cut, markStart && cut.end == cuts.back().end, output);
    }
    KeepRange(file, rest, file.Size(), output, report);
}

/// Needs no room on the disk.
bool CutTail(const QString& dataFile, std::int64_t position)
{
    return position == 0 ? RemoveFile(dataFile) == FILE_OK : SetFileLength(dataFile, position);
}

bool Remove(CProject& project, const QString& dataFile, BlockSpans blocks, bool markStart, const WorkReport& report)
{
    const BlockFormat format = GetBlockFormat(project, dataFile);
    BlockReader reader;
    // The header of a batch file describes its data, which therefore stay as they are.
    if (format.dataOffset != 0 || !reader.Open(format, dataFile))
        return false;
    blocks.back().end = std::min(blocks.back().end, reader.Count());
    if (blocks.back().first >= blocks.back().end)
        return blocks.size() == 1;
    const std::int64_t start = reader.Position(blocks.front().first);
    if (start < 0 || reader.Position(blocks.back().end) < start)
        return false;

    std::optional<OutputFile> output;
    if (blocks.size() > 1 || blocks.back().end < reader.Count()) {
        const File file = OpenFileShared(dataFile, OpenMode::Read);
        KeepOthers(reader, file, blocks, markStart, output.emplace(dataFile), report);
        if (!file || !*output)
            return false;
    }
    reader.Close();

    // The index goes first: a missing one is rebuilt after a crash, whereas the old one would be believed.
    const std::scoped_lock lock(DataAppendLock(dataFile));
    const QString index = MakeDeviceDataFileName(dataFile);
    if (format.changedValues && RemoveFile(index) != FILE_OK)
        return false;
    const bool removed = output ? output->Commit() : CutTail(dataFile, start);
    if (format.changedValues)
        GetDataFileInfo(project, dataFile);
    return removed;
}

} // namespace

std::optional<bool> RemoveBlocks(CProject& project, const QString& dataFile, const BlockSpans& blocks, bool markStart)
{
    const WaitCursor wait;
    const DataMaintenance maintenance(project);
    std::optional<bool> removed;
    try {
        DoFileWork(GetFileSize64(dataFile), text::Delete, {},
                   [&](const WorkReport& report) { removed = Remove(project, dataFile, blocks, markStart, report); });
    } catch (const WorkCancelled&) {
    }
    return removed;
}
