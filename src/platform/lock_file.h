#pragma once

#include "platform/file.h"

namespace platform {

/// An exclusive lock between processes, and between objects of one process, kept on a file of its own.
///
/// Use it for "one instance only" and to guard a file that is replaced atomically (a lock on that file itself would
/// be lost with the rename). The system frees the lock when the process dies; the empty file stays.
class LockFile {
public:
    /// Does not wait. When it fails, LastFileError() is SharingViolation if somebody else holds the lock.
    bool TryLock(const QString& path)
    {
        Unlock();
        m_file = File(path, OpenMode::OpenOrCreate, Share::DenyAll);
        return IsLocked();
    }

    void Unlock() { m_file.Close(); }
    bool IsLocked() const { return m_file.IsOpen(); }

private:
    File m_file;
};

} // namespace platform
