#pragma once

#include "common/files/file_result.h"
#include "common/time/time_value.h"
#include "platform/file.h"

#include <QString>

#include <cstdint>
#include <optional>

// Opening files, facts about them, deleting and renaming. Any thread. Paths may hold macros, backslashes and the
// wrong case. After a failure platform::LastFileError() tells why.

using platform::File;
using platform::OpenMode;
using platform::SeekOrigin;
using platform::Share;

/// The result is false when the file could not be opened.
File OpenFileShared(const QString& path, OpenMode mode, Share share = Share::DenyNone,
                    ErrorMode errorMode = ErrorMode::Silent);
/// Tries again while access is denied, `retries` + 2 times in all.
File OpenFileSharedRetry(const QString& path, OpenMode mode, Share share, ErrorMode errorMode, int waitMilliseconds,
                         int retries);
/// For reading, with everybody else kept out; waits three seconds for a file that is held.
File OpenFileExclusiveRetry(const QString& path);

/// Folders count, and the last name may hold wildcards.
bool FileExists(const QString& path);
bool IsDirectory(const QString& path);
bool IsNetworkPath(const QString& path);
/// 0 for a missing file too.
std::int64_t GetFileSize64(const QString& path);
/// The last-write time in whole seconds; 0 when nothing matches.
TimeValue GetFileTimeValue(const QString& path);
std::optional<TimeFields> GetFileTimeFields(const QString& path);
/// The packed time and date of a FAT entry. The seconds field is taken as it is, not doubled.
TimeValue DosDateTimeToTimeValue(std::uint16_t time, std::uint16_t date);

FileResult RemoveFile(const QString& path, ErrorMode errorMode = ErrorMode::Silent);
/// Fails when the new name exists. Works across file systems.
FileResult RenameFile(const QString& oldPath, const QString& newPath);
/// When the target exists, the file gets the target's name with "_yyyymmddhhmmss" before the extension.
bool MoveFileWithTimestamp(const QString& source, const QString& target);
/// Cuts the file or extends it with zeros; `minusTrailer` takes the size of the CRC trailer off the length.
bool SetFileLength(const QString& path, std::int64_t length, ErrorMode errorMode = ErrorMode::Silent,
                   bool minusTrailer = false);

/// Shows why the last file call of this thread failed when the mode is ErrorMode::Show.
void ReportFileError(ErrorMode errorMode, const QString& path);
