#include "common/files/files.h"

#include "common/files/crc_trailer.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/prompts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "platform/file_system.h"

#include <cerrno>
#include <cmath>

namespace {

FileResult ResultOf(bool succeeded)
{
    return succeeded ? FILE_OK : FILE_ERROR;
}

int Bits(std::uint16_t word, int first, int count)
{
    return (word >> first) & ((1 << count) - 1);
}

} // namespace

File OpenFileShared(const QString& path, OpenMode mode, Share share, ErrorMode errorMode)
{
    File file(ApplyPathSubstitutions(path), mode, share);
    if (!file && !path.isEmpty())
        ReportFileError(errorMode, path);
    return file;
}

File OpenFileSharedRetry(const QString& path, OpenMode mode, Share share, ErrorMode errorMode, int waitMilliseconds,
                         int retries)
{
    File file = OpenFileShared(path, mode, share);
    for (int waits = 0; !file && platform::LastErrorCode() == EACCES && waits <= retries; ++waits) {
        SleepMilliseconds(waitMilliseconds);
        file = OpenFileShared(path, mode, share);
    }
    if (!file && !path.isEmpty())
        ReportFileError(errorMode, path);
    return file;
}

File OpenFileExclusiveRetry(const QString& path)
{
    constexpr int WaitMilliseconds = 500;
    constexpr int Retries = 5;
    return OpenFileSharedRetry(path, OpenMode::Read, Share::DenyAll, ErrorMode::Silent, WaitMilliseconds, Retries);
}

bool FileExists(const QString& path)
{
    return platform::FindFirstFile(ApplyPathSubstitutions(path)).has_value();
}

bool IsDirectory(const QString& path)
{
    const auto status = platform::GetFileStatus(ApplyPathSubstitutions(path));
    return status && status->isFolder;
}

bool IsNetworkPath(const QString& path)
{
    const QString real = ApplyPathSubstitutions(path);
    return real.startsWith(u"\\\\") || platform::IsOnNetworkDrive(real);
}

std::int64_t GetFileSize64(const QString& path)
{
    const auto status = platform::GetFileStatus(ApplyPathSubstitutions(path));
    return status ? status->size : 0;
}

TimeValue GetFileTimeValue(const QString& path)
{
    const auto status = platform::FindFirstFile(ApplyPathSubstitutions(path));
    return status ? std::floor(UtcMillisecondsToTimeValue(status->modifiedUtcMilliseconds)) : 0;
}

std::optional<TimeFields> GetFileTimeFields(const QString& path)
{
    const TimeValue time = GetFileTimeValue(path);
    return time != 0 ? std::optional(SplitTimeValue(time)) : std::nullopt;
}

TimeValue DosDateTimeToTimeValue(std::uint16_t time, std::uint16_t date)
{
    constexpr int FirstYear = 1980;
    return MakeTimeValue({.day = Bits(date, 0, 5),
                          .month = Bits(date, 5, 4),
                          .year = FirstYear + Bits(date, 9, 7),
                          .hour = Bits(time, 11, 5),
                          .minute = Bits(time, 5, 6),
                          .second = Bits(time, 0, 5)});
}

FileResult RemoveFile(const QString& path, ErrorMode errorMode)
{
    const bool removed = platform::DeleteFile(ApplyPathSubstitutions(path));
    if (!removed)
        ReportFileError(errorMode, path);
    return ResultOf(removed);
}

FileResult RenameFile(const QString& oldPath, const QString& newPath)
{
    return ResultOf(platform::MoveFile(ApplyPathSubstitutions(oldPath), ApplyPathSubstitutions(newPath)));
}

bool MoveFileWithTimestamp(const QString& source, const QString& target)
{
    QString freeName = target;
    if (FileExists(target))
        freeName.insert(target.size() - GetPathExtension(target).size(), '_' + MakeTimestampText());
    return RenameFile(source, freeName) == FILE_OK;
}

bool SetFileLength(const QString& path, std::int64_t length, ErrorMode errorMode, bool minusTrailer)
{
    File file = OpenFileShared(path, OpenMode::ReadWrite);
    const bool resized = file && file.Truncate(minusTrailer ? length - CrcTrailerSize : length) && file.Close();
    if (!resized)
        ReportFileError(errorMode, path);
    return resized;
}

void ReportFileError(ErrorMode errorMode, const QString& path)
{
    if (errorMode != ErrorMode::Show)
        return;
    // Other file calls run while the box is open, and the caller may still ask what went wrong.
    const int code = platform::LastErrorCode();
    const platform::FileError kind = platform::LastFileError();
    ShowSystemErrorMessage(code, ApplyPathSubstitutions(path));
    platform::FailWith(code, kind);
}
