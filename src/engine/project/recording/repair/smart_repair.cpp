#include "engine/project/recording/repair/smart_repair.h"

#include "common/files/file_content.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/recording/format/block_search.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/format/file_window.h"
#include "engine/project/recording/texts.h"

#include <algorithm>

namespace {

constexpr int RepairTraces = 5200;
constexpr int BlocksSearched = 100;
/// A damaged page of the disk holds more than that of the shortest blocks.
constexpr std::int64_t LeastBytesSearched = 65536;

struct Extent {
    std::int64_t position = 0;
    std::int64_t length = 0;

    std::int64_t End() const { return position + length; }
};

/// Changed-value blocks have a CRC whatever the option says, and nothing else tells where one begins.
BlockFormat FormatForRepair(const CProject& project, const QString& dataFile)
{
    BlockFormat format = GetBlockFormat(project, dataFile);
    format.checkCrc |= format.changedValues;
    return format;
}

/// A power cut may leave the end of a file reserved but unwritten, however much had been recorded since the last time
/// the system wrote it out. Without a time, such blocks may be measured ones.
std::int64_t EndWithoutZeros(const BlockFormat& format, FileWindow& file)
{
    constexpr int PieceSize = 4096;
    std::int64_t end = file.Size();
    while (end > format.dataOffset && format.indexType != IndexType::NoTime) {
        const int length = static_cast<int>(std::min<std::int64_t>(PieceSize, end - format.dataOffset));
        const BlockBytes piece = file.Bytes(end - length, length);
        const auto last = std::find_if(piece.rbegin(), piece.rend(), [](std::uint8_t byte) { return byte != 0; });
        end -= last - piece.rbegin();
        if (last != piece.rend() || std::ssize(piece) < length)
            break;
    }
    return end;
}

/// Of length 0 when not even the first block was completed; none when the end of the file makes no sense.
std::optional<Extent> FindLastValidBlock(const BlockFormat& format, FileWindow& file)
{
    const std::int64_t size = file.Size();
    const int longest = LongestBlockLength(format);
    if (longest <= 0 || size <= format.dataOffset)
        return std::nullopt;
    const std::int64_t written = EndWithoutZeros(format, file);
    if (written == format.dataOffset)
        return Extent{format.dataOffset, 0};
    // The last written block may itself end with zeros.
    const std::int64_t end = std::min(written + longest - 1, size);
    if (!format.changedValues) {
        const std::int64_t lastWhole = end - (end - format.dataOffset) % longest - longest;
        if (lastWhole >= format.dataOffset && (!IsCrcChecked(format) || IsBlockAt(format, file, lastWhole)))
            return Extent{lastWhole, longest};
    }
    const std::int64_t searched = std::max(std::int64_t{longest} * BlocksSearched, LeastBytesSearched);
    const std::int64_t lowest = std::max(format.dataOffset, end - searched);
    for (std::int64_t position = end - 1; position >= lowest; --position) {
        if (IsBlockAt(format, file, position))
            return Extent{position, std::ssize(ReadDataBlock(format, file, position))};
    }
    const bool isTornFirstBlock = ReadDataBlock(format, file, format.dataOffset).empty() && !file.HasFailed();
    return isTornFirstBlock ? std::optional(Extent{format.dataOffset, 0}) : std::nullopt;
}

/// The position that the last entry holds; none when the index is of no use.
std::optional<std::int64_t> LastIndexedPosition(const BlockFormat& format, const QString& dataFile)
{
    const QString path = MakeDeviceDataFileName(dataFile);
    FileWindow index;
    if (!index.Open(path)) {
        TraceCategory(RepairTraces, Format("Smart repair: Index file not found\n%s", path));
        return std::nullopt;
    }
    const int length = format.IndexEntryLength();
    if (index.Size() == 0 || index.Size() % length != 0) {
        TraceCategory(RepairTraces, Format("Smart repair: Index file corrupted\n%s", path));
        return std::nullopt;
    }
    const BlockBytes entry = index.Bytes(index.Size() - length, length);
    return CheckIndexEntryCrc(format, entry) ? DecodeIndexPosition(format, entry) : std::nullopt;
}

bool CutAfter(const QString& dataFile, Extent last, std::int64_t size)
{
    if (last.End() == size) {
        TraceCategory(RepairTraces, Format("Smart repair: last block valid\n%s", dataFile));
        return false;
    }
    TraceCategory(RepairTraces, Format("Smart repair: fpos %I64d, dlen %d, flen  %I64d, invalid data %I64d\n%s",
                                       last.position, last.length, size, size - last.End(), dataFile));
    return SetFileLength(dataFile, last.End());
}

bool HasTornEnd(const CProject& project, const QString& dataFile)
{
    FileWindow file;
    if (!file.Open(dataFile))
        return false;
    const auto last = FindLastValidBlock(FormatForRepair(project, dataFile), file);
    return last && last->End() != file.Size();
}

} // namespace

bool SmartRepair(const CProject& project, const QString& dataFile)
{
    const std::scoped_lock lock(DataAppendLock(dataFile));
    FileWindow file;
    if (!file.Open(dataFile))
        return false;
    // What is cut off cannot be read anyway, so a full disk must not keep the recording from going on.
    if (CopyFileRange(dataFile, ReplaceFileExtension(dataFile, "srbak")) != FILE_OK)
        WriteLogLine(Format("Smart repair: no backup copy of %s", dataFile));

    const BlockFormat format = FormatForRepair(project, dataFile);
    const bool hasIndexFile = format.changedValues && format.indexOffset == 0;
    const auto indexed = hasIndexFile ? LastIndexedPosition(format, dataFile) : std::nullopt;
    const auto last = FindLastValidBlock(format, file);
    const bool cut = last && CutAfter(dataFile, *last, file.Size());
    if (hasIndexFile && (cut || !indexed || (last && *indexed != last->position - format.dataOffset))) {
        TraceCategory(RepairTraces, Format("Smart repair: creating index file for %s", dataFile));
        GetDataFileInfo(project, dataFile);
    }
    return cut;
}

bool RepairTornEnd(const CProject& project, const QString& dataFile)
{
    if (GetPathExtension(dataFile).compare(DataFileExtension, Qt::CaseInsensitive) != 0 ||
        !HasTornEnd(project, dataFile) || IsRecordedElsewhere(project))
        return false;
    bool cut = false;
    DoFileWork(GetFileSize64(dataFile), text::PreparingProject, BusyFlag::NoCancel,
               [&](const WorkReport&) { cut = SmartRepair(project, dataFile); });
    if (cut)
        WriteLogLine(Format("Smart repair: torn end cut off %s", dataFile));
    return cut;
}
