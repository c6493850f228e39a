#include "project/dataops/deleting/block_removal.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "project/dataops/output_file.h"
#include "project/dataops/project_files.h"
#include "project/model/project.h"
#include "project/recording/format/data_file_index.h"
#include "project/recording/reading/block_reader.h"
#include "project/scan/time_base.h"

namespace {

void MarkBlockAsStart(const BlockFormat& format, WritableBlock block)
{
    const BlockTime time = DecodeBlockTime(format.indexType, block);
    EncodeBlockTime(format.indexType, block, time.time, time.flags | BlockFlag::SectionStart);
    SealBlock(format, block);
}

/// Writes what follows the cut, up to and with the marked block. Returns where the rest begins.
std::int64_t WriteMarkedStart(BlockReader& reader, const File& file, std::int64_t number, OutputFile& output)
{
    const std::int64_t start = reader.Position(number);
    for (; number < reader.Count(); ++number) {
        const std::int64_t position = reader.Position(number);
        const BlockBytes block = reader.ValidBlock(number);
        if (block.empty())
            continue;
        std::vector<std::uint8_t> marked(block.begin(), block.end());
        MarkBlockAsStart(reader.Format(), marked);
        output.AddRange(file, start, position - start);
        output.Add(marked);
        return position + std::ssize(marked);
    }
    return start;
}

/// Needs no room on the disk.
bool CutTail(const QString& dataFile, std::int64_t position)
{
    return position == 0 ? RemoveFile(dataFile) == FILE_OK : SetFileLength(dataFile, position);
}

} // namespace

bool RemoveBlocks(CProject& project, const QString& dataFile, BlockSpan blocks, bool markStart)
{
    const WaitCursor wait;
    const DataMaintenance maintenance(project);
    const BlockFormat format = GetBlockFormat(project, dataFile);
    BlockReader reader;
    // The header of a batch file describes its data, which therefore stay as they are.
    if (format.dataOffset != 0 || !reader.Open(format, dataFile))
        return false;
    blocks.end = std::min(blocks.end, reader.Count());
    if (blocks.first >= blocks.end)
        return true;
    const std::int64_t start = reader.Position(blocks.first);
    std::int64_t rest = reader.Position(blocks.end);
    if (start < 0 || rest < start)
        return false;

    std::optional<OutputFile> output;
    if (blocks.end < reader.Count()) {
        const File file = OpenFileShared(dataFile, OpenMode::Read);
        output.emplace(dataFile).AddRange(file, 0, start);
        if (markStart && format.indexType == IndexType::Double)
            rest = WriteMarkedStart(reader, file, blocks.end, *output);
        output->AddRange(file, rest, file.Size() - rest);
        if (!file || !*output)
            return false;
    }
    reader.Close();

    // The index goes first: a missing one is rebuilt after a crash, whereas the old one would be believed.
    const std::scoped_lock lock(DataAppendLock());
    const QString index = MakeDeviceDataFileName(dataFile);
    if (format.changedValues && RemoveFile(index) != FILE_OK)
        return false;
    const bool removed = output ? output->Commit() : CutTail(dataFile, start);
    if (format.changedValues)
        GetDataFileInfo(project, dataFile);
    return removed;
}
