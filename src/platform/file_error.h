#pragma once

#include <QString>

/// Why the last file or folder call of the calling thread failed. Meaningful only straight after a failure.
namespace platform {

enum class FileError {
    None,
    NotFound,
    PathNotFound,
    AccessDenied,
    SharingViolation,
    AlreadyExists,
    DiskFull,
    TooManyOpenFiles,
    Other,
};

FileError LastFileError();
/// The `errno` value of that failure; a sharing violation is EACCES.
int LastErrorCode();
/// The system's English text for an `errno` value.
QString SystemErrorText(int code);

/// Records the failure and returns false, so that a failing call can end with it.
bool FailWith(int code);
bool FailWith(int code, FileError kind);

} // namespace platform
