#include "engine/project/recording/format/data_file_edit.h"

#include "common/binary_io.h"
#include "common/files/file_content.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/format/block_format.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/checkpoints.h"
#include "platform/atomic_file.h"

#include <algorithm>

namespace {

constexpr std::int64_t CopySize = 1 << 20;

// The header of a batch file, and its 32-bit fields that locate data and index.
constexpr int BatchHeaderSize = 7016;
constexpr int DataOffsetField = 60;
constexpr int DataSizeField = 64;
constexpr int IndexOffsetField = 2014;
constexpr int IndexSizeField = 2018;
constexpr std::uint32_t NoMember = 0xFFFFFFFF;

bool CopyRange(const File& source, std::int64_t from, std::int64_t to, const PieceWriter& write)
{
    QByteArray buffer(std::clamp<std::int64_t>(to - from, 0, CopySize), Qt::Uninitialized);
    for (; from < to; from += CopySize) {
        const std::int64_t size = std::min(to - from, CopySize);
        if (source.ReadAt(from, buffer.data(), size) != size || !write(QByteArrayView(buffer).first(size)))
            return false;
    }
    return true;
}

/// Header and index change in one rewrite, so that the batch file is never without a matching pair.
bool MoveIndexIntoBatchFile(CProject& project, const BlockFormat& format, const QString& batchFile)
{
    File source = OpenFileShared(batchFile, OpenMode::Read);
    QByteArray header = source.Read(BatchHeaderSize);
    if (header.size() != BatchHeaderSize)
        return false;
    const std::uint32_t indexOffset = LoadLe<std::uint32_t>(header.constData() + IndexOffsetField);
    if (indexOffset == 0 || indexOffset == NoMember)
        return true;
    const QString indexFile = MakeDeviceDataFileName(batchFile);
    const auto index = ReadWholeFile(indexFile);
    if (!index || indexOffset < BatchHeaderSize || indexOffset > format.dataOffset)
        return false;

    const QByteArray freeEntry(format.IndexEntryLength(), '\0');
    const std::int64_t dataOffset = indexOffset + index->size() + freeEntry.size();
    StoreLe(header.data() + IndexSizeField, static_cast<std::uint32_t>(index->size()));
    StoreLe(header.data() + DataOffsetField, static_cast<std::uint32_t>(dataOffset));
    StoreLe(header.data() + DataSizeField, static_cast<std::uint32_t>(source.Size() - format.dataOffset));
    StoreBlockCrc({reinterpret_cast<std::uint8_t*>(header.data()), BatchHeaderSize});
    const auto writeFront = [&](const PieceWriter& write) {
        return write(header) && CopyRange(source, BatchHeaderSize, indexOffset, write) && write(*index) &&
               write(freeEntry);
    };
    if (!ReplaceFileRange(batchFile, 0, format.dataOffset, writeFront))
        return false;
    project.recorded.dataOffset = dataOffset;
    project.recorded.indexLength = index->size();
    project.recorded.indexOffset = indexOffset;
    RemoveFile(indexFile);
    return true;
}

} // namespace

bool ReplaceFileRange(const QString& path, std::int64_t from, std::int64_t to,
                      const std::function<bool(const PieceWriter&)>& produce)
{
    const File source = OpenFileShared(path, OpenMode::Read);
    if (!source || from < 0 || to < from || to > source.Size())
        return false;
    platform::AtomicFile target(ApplyPathSubstitutions(path));
    const PieceWriter write = [&target](QByteArrayView piece) { return target.Write(piece); };
    bool replaced = false;
    DoFileWork(source.Size(), text::OperationInProgress, BusyFlag::NoCancel, [&](const WorkReport&) {
        replaced = target && CopyRange(source, 0, from, write) && produce(write) &&
                   CopyRange(source, to, source.Size(), write) && target.Commit();
    });
    return replaced;
}

bool ReplaceFileRange(const QString& path, std::int64_t from, std::int64_t to, QByteArrayView bytes)
{
    return ReplaceFileRange(path, from, to, [bytes](const PieceWriter& write) { return write(bytes); });
}

bool RenewIndex(CProject& project, const QString& dataFile)
{
    const BlockFormat format = GetBlockFormat(project, dataFile);
    if (!format.changedValues)
        return true;
    // Until it is back in the batch file, the separate index is the right one.
    if (format.indexOffset != 0)
        project.recorded.indexOffset = 0;
    if (!AwaitDataFileInfo(project, dataFile)) {
        RemoveFile(MakeDeviceDataFileName(dataFile));
        return GetFileSize64(dataFile) == 0;
    }
    const bool isBatchFile = project.settings.origin == ProjectOrigin::BatchFile && format.dataOffset != 0;
    return !isBatchFile || MoveIndexIntoBatchFile(project, format, dataFile);
}

void FollowBatchFile(CProject& project)
{
    if (project.settings.origin != ProjectOrigin::BatchFile)
        return;
    const QByteArray header = OpenFileShared(project.files.batchFilePath, OpenMode::Read).Read(BatchHeaderSize);
    if (header.size() != BatchHeaderSize ||
        !HasValidCrc({reinterpret_cast<const std::uint8_t*>(header.constData()), BatchHeaderSize}))
        return;
    const auto field = [&header](int offset) { return LoadLe<std::uint32_t>(header.constData() + offset); };
    const std::scoped_lock lock(DataFileLock());
    RecordedData& recorded = project.recorded;
    if (recorded.dataOffset == field(DataOffsetField))
        return;
    recorded.dataOffset = field(DataOffsetField);
    const bool hasIndex = field(IndexOffsetField) != NoMember;
    recorded.indexOffset = hasIndex ? field(IndexOffsetField) : 0;
    recorded.indexLength = hasIndex ? field(IndexSizeField) : 0;
    ForgetRecordedPositions(project);
}
