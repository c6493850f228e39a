#pragma once

#include "common/files/file_result.h"
#include "common/text.h"
#include "platform/atomic_file.h"

#include <QByteArray>
#include <QString>

#include <cstdint>
#include <optional>
#include <span>

// The bytes of whole files and of ranges. Any thread. Files of any size are streamed in blocks.

using platform::FileAccess;

inline constexpr std::int64_t ToEndOfFile = -1;

/// Copies a range into a new file, or over an old one; a failure leaves the target as it was. Length 0 does nothing.
FileResult CopyFileRange(const QString& source, const QString& target, std::int64_t offset = 0,
                         std::int64_t length = ToEndOfFile, ErrorMode errorMode = ErrorMode::Silent,
                         bool pumpMessages = false);

/// Appends a range of the source to the target, which is created when missing. Length 0 means all from `offset` on.
/// Note the order: the target comes first.
FileResult CopyFileWithSpaceCheck(const QString& target, const QString& source, ErrorMode errorMode = ErrorMode::Silent,
                                  std::int64_t offset = 0, std::int64_t length = 0, bool showProgress = false,
                                  std::optional<Text> caption = std::nullopt);

/// Removes a range in place. After a failed write the file is not shortened.
FileResult CutFileRange(const QString& path, std::int64_t offset, std::int64_t length);

/// Puts the whole source into the target at `offset`; a failure leaves the target as it was.
FileResult InsertFileIntoFile(const QString& target, const QString& source, ErrorMode errorMode, std::int64_t offset);

/// Writes the whole source over the target's bytes from `offset` on. An empty source is an error.
FileResult OverwriteFileAt(const QString& target, const QString& source, std::int64_t offset);

/// The whole content; nothing when the file is missing or cannot be read.
std::optional<QByteArray> ReadWholeFile(const QString& path);
/// The whole content, a CRC trailer included; empty when it cannot be read or a required trailer is missing.
QByteArray ReadFileToBuffer(const QString& path, bool requireTrailer = false);
/// Reads as much as fits and returns the count.
std::int64_t ReadFileToMemory(const QString& path, std::span<char> memory);

/// Replaces the file atomically.
bool WriteWholeFile(const QString& path, QByteArrayView content, FileAccess access = FileAccess::Keep);
/// Takes code-page bytes. True when all of them were written.
bool AppendTextToFile(const QString& path, QByteArrayView text);
