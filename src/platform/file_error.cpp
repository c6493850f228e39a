#include "platform/file_error.h"

#include <cerrno>
#include <cstring>

namespace platform {
namespace {

thread_local int lastCode = 0;
thread_local FileError lastKind = FileError::None;

FileError KindOf(int code)
{
    switch (code) {
    case 0:
        return FileError::None;
    case ENOENT:
        return FileError::NotFound;
    case ENOTDIR:
        return FileError::PathNotFound;
    case EACCES:
    case EPERM:
    case EROFS:
        return FileError::AccessDenied;
    case EEXIST:
        return FileError::AlreadyExists;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
        return FileError::DiskFull;
    case EMFILE:
    case ENFILE:
        return FileError::TooManyOpenFiles;
    default:
        return FileError::Other;
    }
}

} // namespace

FileError LastFileError()
{
    return lastKind;
}

int LastErrorCode()
{
    return lastCode;
}

QString SystemErrorText(int code)
{
    const char* description = strerrordesc_np(code);
    return description ? QString::fromLatin1(description) : QStringLiteral("Unknown error %1").arg(code);
}

bool FailWith(int code)
{
    return FailWith(code, KindOf(code));
}

bool FailWith(int code, FileError kind)
{
    lastCode = code;
    lastKind = kind;
    return false;
}

} // namespace platform
