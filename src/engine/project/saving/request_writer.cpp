#include "engine/project/saving/request_writer.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/thermal/image_file.h"
#include "platform/file_error.h"

namespace {

constexpr double RebuildRetrySeconds = 10;

WriteResult LastFailure()
{
    return platform::LastFileError() == platform::FileError::DiskFull ? WriteResult::DiskFull : WriteResult::Failed;
}

struct Appended {
    WriteResult result;
    std::int64_t start = 0;
};

/// Whether the file ends with a part of the broken attempt. If it has grown by more, it has been edited since.
bool EndsWithRemains(const File& file, const PendingWrite& torn)
{
    const std::int64_t growth = file.Size() - torn.length;
    return growth > 0 && growth <= torn.dataSize;
}

/// A crash may have left half a line, which would spoil the next one too.
bool EndsInMidLine(const File& file, std::int64_t size)
{
    char last = 0;
    return size > 0 && file.ReadAt(size - 1, &last, 1) == 1 && last != '\n';
}

/// `torn` is an earlier attempt whose remains may still be in the file. Afterwards it is this one, if that was broken
/// off as well. `data` get the line end that lines lack before them.
Appended Append(const QString& path, QByteArray& data, bool holdsLines, std::optional<PendingWrite>& torn)
{
    File file = OpenFileShared(path, OpenMode::OpenOrCreate, Share::DenyWrite);
    if (!file)
        return {LastFailure()};
    if (torn && torn->path == path && EndsWithRemains(file, *torn) && !file.Truncate(torn->length))
        return {LastFailure()};
    if (!file.Seek(0, SeekOrigin::End))
        return {LastFailure()};
    const std::int64_t start = file.Position();
    if (holdsLines && EndsInMidLine(file, start))
        data.prepend("\r\n");
    torn.reset();
    if (file.Write(data) && file.Close())
        return {WriteResult::Written, start};

    const WriteResult failure = LastFailure();
    if (!(file ? file.Truncate(start) && file.Close() : SetFileLength(path, start)))
        torn = PendingWrite{path, start, data.size()};
    return {failure};
}

Appended Store(const QString& path, QByteArray& data, SaveFlags flags, bool holdsLines,
               std::optional<PendingWrite>& torn)
{
    if (!flags.Has(SaveFlag::Rewrite))
        return Append(path, data, holdsLines, torn);
    return {WriteWholeFile(path, data) ? WriteResult::Written : LastFailure()};
}

bool HoldsLines(const QueuedSave& request)
{
    return request.kind == SaveKind::ProjectAlarms || request.kind == SaveKind::GlobalAlarms ||
           request.kind == SaveKind::ExportData ||
           (request.kind == SaveKind::SecondCopy && GetFileExtension(request.path).startsWith(u"alm"));
}

/// Nobody else adds to these files, so whatever follows a broken attempt's start is its own.
bool HasSingleWriter(SaveKind kind)
{
    return kind == SaveKind::ProjectData || kind == SaveKind::ReferenceData;
}

/// These files have a single writer, too, but no project remembers their broken attempts. Behind half a block all
/// others would be out of step.
bool IsImageOrCopy(const QueuedSave& request)
{
    return request.kind == SaveKind::ThermalImages || !request.copyOf.isNull();
}

bool HoldsImages(const QString& path)
{
    return path.endsWith(ThermalFileExtension, Qt::CaseInsensitive);
}

/// False when an index is left that does not cover its data file.
bool RemoveIndex(const QString& dataFile)
{
    const QString index = MakeDeviceDataFileName(dataFile);
    return RemoveFile(index) == FILE_OK || !FileExists(index);
}

} // namespace

std::int64_t WrittenLengths::Of(const QString& dataFile) const
{
    const std::scoped_lock lock(m_lock);
    const auto length = m_lengths.find(dataFile);
    return length != m_lengths.end() ? length->second : 0;
}

void WrittenLengths::Note(const QString& dataFile, std::int64_t length)
{
    const std::scoped_lock lock(m_lock);
    m_lengths[dataFile] = length;
}

void WrittenLengths::Renew(const QString& dataFile)
{
    if (Of(dataFile) != 0)
        Note(dataFile, GetFileSize64(dataFile));
}

WriteResult RequestWriter::Write(QueuedSave& request, const QString& target)
{
    if (HasUnmountedDrive(GetFileDirectory(target)))
        return WriteResult::Failed;
    std::unique_lock appendLock(DataAppendLock(target), std::defer_lock);
    if (request.flags.Has(SaveFlag::Indexed) || HasSingleWriter(request.kind))
        appendLock.lock();
    if (HoldsImages(target) && !request.flags.Has(SaveFlag::Rewrite))
        CutOffTornImage(target);
    if (!CutOffTornLines(target))
        return LastFailure();
    const bool needsHead = !request.fileHead.isEmpty() && GetFileSize64(target) <= 0;
    QByteArray data = needsHead ? request.fileHead + request.data : request.data;
    if (const auto torn = m_tornWrites.extract(target); torn && IsImageOrCopy(request))
        request.tornWrite = torn.mapped();
    const auto [result, start] = Store(target, data, request.flags, HoldsLines(request), request.tornWrite);
    if (result == WriteResult::Written && HoldsImages(target))
        m_imageEnds[target] = start + data.size();
    if (!request.copyOf.isNull() && !HoldsImages(request.path))
        m_copies[request.path] = {request.copyOf, result == WriteResult::Written && target == request.path
                                                      ? start + data.size()
                                                      : GetFileSize64(request.path)};
    if (request.tornWrite && IsImageOrCopy(request))
        m_tornWrites.insert_or_assign(target, *request.tornWrite);
    else if (request.tornWrite && !HasSingleWriter(request.kind))
        m_tornLines[target] = {request.tornWrite->length, data};
    if (!HasSingleWriter(request.kind))
        request.tornWrite.reset();
    if (result == WriteResult::Written && !request.flags.Has(SaveFlag::Rewrite))
        m_syncer.NoteWritten(target, start == 0);
    m_hasBegunFile = result == WriteResult::Written && start == 0;
    const bool isIndexed = result == WriteResult::Written && request.flags.Has(SaveFlag::Indexed);
    m_hasBegunAnew = isIndexed && start == 0 && m_lengths.Of(target) != 0;
    if (isIndexed || (result == WriteResult::Written && request.IsProjectData()))
        m_lengths.Note(target, start + data.size());
    if (isIndexed)
        WriteIndex(request, target, start);
    return result;
}

/// Other programs may add to the file, too, so only what is certainly of the broken attempt goes.
bool RequestWriter::CutOffTornLines(const QString& path)
{
    const auto torn = m_tornLines.find(path);
    if (torn == m_tornLines.end() || !FileExists(path))
        return true;
    const auto& [start, lines] = torn->second;
    File file = OpenFileShared(path, OpenMode::ReadWrite, Share::DenyWrite);
    if (!file)
        return false;
    const std::int64_t growth = file.Size() - start;
    if (growth > 0 && growth <= lines.size()) {
        QByteArray end(growth, '\0');
        if (file.ReadAt(start, end.data(), growth) != growth || (lines.startsWith(end) && !file.Truncate(start)))
            return false;
    }
    m_tornLines.erase(torn);
    return true;
}

void RequestWriter::CutOffTornImage(const QString& imageFile)
{
    const auto end = m_imageEnds.find(imageFile);
    if (GetFileSize64(imageFile) != (end == m_imageEnds.end() ? 0 : end->second))
        MakeWayForImages(imageFile);
}

bool RequestWriter::CutOffRemains(const QString& path)
{
    // The drive may have been pulled out before it had the whole image.
    if (HoldsImages(path))
        MakeWayForImages(path);
    if (!CutOffTornLines(path))
        return false;
    const auto torn = m_tornWrites.find(path);
    if (torn == m_tornWrites.end() || !FileExists(path))
        return true;
    File file = OpenFileShared(path, OpenMode::OpenOrCreate, Share::DenyWrite);
    if (!file || (EndsWithRemains(file, torn->second) && !file.Truncate(torn->second.length)))
        return false;
    m_tornWrites.erase(torn);
    return true;
}

void RequestWriter::ForgetCopies(const std::function<bool(const QString& path)>& matches)
{
    std::erase_if(m_copies, [&](const auto& copy) { return matches(copy.first); });
}

QUuid RequestWriter::TakeChangedCopy(const QString& path, const QUuid& project)
{
    if (!project.isNull() && !HoldsImages(path))
        m_copies.try_emplace(path, CopyState{project});
    const auto copy = m_copies.find(path);
    const std::int64_t size = copy != m_copies.end() ? GetFileSize64(path) : 0;
    return size > 0 && std::exchange(copy->second.size, size) != size ? copy->second.project : QUuid();
}

void RequestWriter::WriteIndex(const QueuedSave& request, const QString& dataFile, std::int64_t dataStart)
{
    // An index may have outlived its data file.
    if (dataStart == 0 && RemoveIndex(dataFile))
        m_staleIndexes.erase(dataFile);
    if (m_staleIndexes.contains(dataFile))
        return InvalidateIndex(dataFile, request.owner);

    QByteArray entries = request.indexData;
    RebaseIndexEntries(entries, request.indexLayout, dataStart - request.indexLayout.dataOffset);
    std::optional<PendingWrite> torn;
    if (Store(MakeDeviceDataFileName(dataFile), entries, request.flags, false, torn).result == WriteResult::Written)
        return;
    WriteLogLine(Format("SaveThread: cannot write the index of %s", dataFile));
    InvalidateIndex(dataFile, request.owner);
}

void RequestWriter::InvalidateIndex(const QString& dataFile, std::weak_ptr<CProject> project)
{
    m_staleIndexes[dataFile].project = std::move(project);
    RemoveIndex(dataFile);
}

void RequestWriter::RebuildIndexes()
{
    const double now = GetPerformanceSeconds();
    for (auto entry = m_staleIndexes.begin(); entry != m_staleIndexes.end();) {
        auto& [dataFile, stale] = *entry;
        bool rebuilt = false;
        if (now >= stale.nextAttempt) {
            stale.nextAttempt = now + RebuildRetrySeconds;
            const auto project = stale.project.lock();
            rebuilt = RemoveIndex(dataFile) && project && !project->saving.underMaintenance &&
                      GetDataFileInfo(*project, dataFile);
        }
        entry = rebuilt ? m_staleIndexes.erase(entry) : std::next(entry);
    }
}
