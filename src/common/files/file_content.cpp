#include "common/files/file_content.h"

#include "common/busy.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_work.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/files/texts.h"
#include "common/texts.h"

#include <algorithm>
#include <cerrno>
#include <functional>
#include <limits>
#include <new>

namespace {

constexpr std::int64_t BlockSize = 250'000;
constexpr int RetryWaitMilliseconds = 1000;
constexpr int Retries = 10;

using Progress = std::function<void(std::int64_t copied)>;

/// Copies from `offset` of the source to the target's position until `length` bytes or the source's end are reached.
bool CopyBytes(const File& source, std::int64_t offset, std::int64_t length, File& target,
               const Progress& progress = {})
{
    const std::int64_t total = length < 0 ? std::numeric_limits<std::int64_t>::max() : length;
    QByteArray block(std::min(BlockSize, total), Qt::Uninitialized);
    for (std::int64_t copied = 0; copied < total;) {
        const std::int64_t count = source.ReadAt(offset + copied, block.data(), std::min(BlockSize, total - copied));
        if (count == 0)
            break;
        if (count < 0 || !target.Write(block.constData(), count))
            return false;
        copied += count;
        if (progress)
            progress(copied);
    }
    return true;
}

/// Asks for room for the whole source, whatever part of it is copied.
bool HasRoomFor(const QString& source, const QString& target)
{
    const QString folder = GetFileDirectory(ApplyPathSubstitutions(target));
    // A missing folder is left for the open call to report.
    return GetFreeDiskSpace(folder) >= static_cast<double>(GetFileSize64(source)) || !IsDirectory(folder) ||
           platform::FailWith(ENOSPC);
}

bool MayCopy(const QString& source, const QString& target)
{
    return !source.isEmpty() && !target.isEmpty() && HasRoomFor(source, target);
}

File OpenAgainstWriters(const QString& path, OpenMode mode, ErrorMode errorMode)
{
    return OpenFileSharedRetry(path, mode, Share::DenyWrite, errorMode, RetryWaitMilliseconds, Retries);
}

FileResult ReportFailedWrite(ErrorMode errorMode)
{
    const bool diskFull = platform::LastFileError() == platform::FileError::DiskFull;
    if (errorMode != ErrorMode::Silent)
        ShowMessage(diskFull ? text::DiskFull : text::CannotWriteFile);
    return FILE_ERROR;
}

/// The errors of a copy are shown in every mode but the silent one.
ErrorMode CopyErrorMode(ErrorMode errorMode)
{
    return errorMode == ErrorMode::Silent ? ErrorMode::Silent : ErrorMode::Show;
}

} // namespace

FileResult CopyFileRange(const QString& source, const QString& target, std::int64_t offset, std::int64_t length,
                         ErrorMode errorMode, bool pumpMessages)
{
    if (length == 0)
        return FILE_OK;
    if (!MayCopy(source, target))
        return FILE_ERROR;
    const File from = OpenAgainstWriters(source, OpenMode::Read, CopyErrorMode(errorMode));
    if (!from)
        return FILE_ERROR;
    platform::AtomicFile to(ApplyPathSubstitutions(target));
    if (!to) {
        ReportFileError(CopyErrorMode(errorMode), target);
        return FILE_ERROR;
    }
    const std::int64_t total = length < 0 ? std::max<std::int64_t>(from.Size() - offset, 1) : length;
    bool copied = false;
    DoFileWork(total, text::Copy, BusyFlag::NoCancel, [&](const WorkReport& report) {
        const auto show = [&](std::int64_t done) {
            report(static_cast<double>(done) / static_cast<double>(total));
            if (pumpMessages)
                PumpOneMessage();
        };
        copied = CopyBytes(from, offset, length, to.Content(), show) && to.Commit();
    });
    return copied ? FILE_OK : ReportFailedWrite(errorMode);
}

FileResult CopyFileWithSpaceCheck(const QString& target, const QString& source, ErrorMode errorMode,
                                  std::int64_t offset, std::int64_t length, bool showProgress,
                                  std::optional<Text> caption)
{
    if (!MayCopy(source, target))
        return FILE_ERROR;
    File to = OpenAgainstWriters(target, OpenMode::Append, errorMode);
    const File from = to ? OpenFileShared(source, OpenMode::Read, Share::DenyNone, errorMode) : File();
    if (!from)
        return FILE_ERROR;
    const std::int64_t total = length > 0 ? length : from.Size();
    std::optional<BusyWindow> busy;
    if (showProgress)
        busy.emplace(caption.value_or(text::AppendingData), static_cast<double>(total));
    const auto update = [&busy](std::int64_t copied) {
        if (busy)
            busy->Update(static_cast<double>(copied));
    };
    // The source may be deleted next.
    return CopyBytes(from, offset, total, to, update) && to.Sync() && to.Close() ? FILE_OK : FILE_ERROR;
}

FileResult CutFileRange(const QString& path, std::int64_t offset, std::int64_t length)
{
    if (offset < 0 || length < 0 || GetFileSize64(path) == 0)
        return FILE_ERROR;
    File file = OpenFileShared(path, OpenMode::ReadWrite, Share::DenyNone, ErrorMode::Show);
    if (!file)
        return FILE_ERROR;
    const std::int64_t removed = std::min(length, file.Size() - offset);
    if (removed <= 0)
        return FILE_OK;
    const bool moved = file.Seek(offset) && CopyBytes(file, offset + removed, ToEndOfFile, file) && file.Sync();
    return moved && file.Truncate(file.Position()) && file.Close() ? FILE_OK : FILE_ERROR;
}

FileResult InsertFileIntoFile(const QString& target, const QString& source, ErrorMode errorMode, std::int64_t offset)
{
    if (offset < 0 || !MayCopy(source, target))
        return FILE_ERROR;
    // Waits for a writer that holds the target, then lets go of it, or it could not be replaced.
    if (!OpenAgainstWriters(target, OpenMode::Read, CopyErrorMode(errorMode)))
        return FILE_ERROR;
    platform::AtomicFile result(ApplyPathSubstitutions(target));
    if (!result) {
        ReportFileError(CopyErrorMode(errorMode), target);
        return FILE_ERROR;
    }
    const File old = OpenAgainstWriters(target, OpenMode::Read, CopyErrorMode(errorMode));
    const File insertion = old ? OpenFileShared(source, OpenMode::Read, Share::DenyNone, errorMode) : File();
    if (!insertion)
        return FILE_ERROR;
    bool built = false;
    DoFileWork(old.Size() + insertion.Size(), text::Copy, BusyFlag::NoCancel, [&](const WorkReport&) {
        built = CopyBytes(old, 0, offset, result.Content()) && CopyBytes(insertion, 0, ToEndOfFile, result.Content()) &&
                CopyBytes(old, offset, ToEndOfFile, result.Content()) && result.Commit();
    });
    return built ? FILE_OK : ReportFailedWrite(errorMode);
}

FileResult OverwriteFileAt(const QString& target, const QString& source, std::int64_t offset)
{
    const File from = OpenFileShared(source, OpenMode::Read);
    if (from.Size() == 0)
        return FILE_ERROR;
    File to = OpenFileShared(target, OpenMode::ReadWrite);
    return to && to.Seek(offset) && CopyBytes(from, 0, from.Size(), to) && to.Close() ? FILE_OK : FILE_ERROR;
}

std::optional<QByteArray> ReadWholeFile(const QString& path)
{
    try {
        File file = OpenFileShared(path, OpenMode::Read);
        return file ? file.ReadAll() : std::nullopt;
    } catch (const std::bad_alloc&) {
        platform::FailWith(ENOMEM);
        return std::nullopt;
    }
}

QByteArray ReadFileToBuffer(const QString& path, bool requireTrailer)
{
    const QByteArray content = ReadWholeFile(path).value_or(QByteArray());
    return requireTrailer && !HasCrcTrailer(content) ? QByteArray() : content;
}

std::int64_t ReadFileToMemory(const QString& path, std::span<char> memory)
{
    File file = OpenFileShared(path, OpenMode::Read);
    return file ? std::max<std::int64_t>(file.Read(memory.data(), std::ssize(memory)), 0) : 0;
}

bool WriteWholeFile(const QString& path, QByteArrayView content, FileAccess access)
{
    return platform::WriteFileAtomically(ApplyPathSubstitutions(path), content, access);
}

bool AppendTextToFile(const QString& path, QByteArrayView text)
{
    File file = OpenFileShared(path, OpenMode::Append);
    return file && file.Write(text) && file.Close();
}
