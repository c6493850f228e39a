#pragma once

#include "platform/file.h"

namespace platform {

enum class FileAccess {
    Keep,      ///< the permissions of the old file, or the usual ones for a new file
    OwnerOnly, ///< mode 0600, for files that hold secrets
};

/// Rewrites a file so that a full disk, a crash or a power cut leaves the old or the new content, never a mix:
/// the new content is written beside it, synced and renamed. Without Commit the old file stays. One thread at a time.
///
/// A read-only file, or one that somebody holds against writers, is refused as it would be for File.
class AtomicFile {
public:
    explicit AtomicFile(const QString& path, FileAccess access = FileAccess::Keep);
    AtomicFile(const AtomicFile&) = delete;
    AtomicFile& operator=(const AtomicFile&) = delete;
    ~AtomicFile();

    explicit operator bool() const { return m_file.IsOpen(); }

    /// After a failed Write, Commit fails too.
    bool Write(QByteArrayView data);
    /// The new file, for seeking and reading back. Whoever writes through it checks the results himself.
    File& Content() { return m_file; }
    bool Commit();

private:
    bool GiveTemporaryName();

    Drive* const m_drive; ///< null for a local disk
    QByteArray m_target;
    QByteArray m_temporary; ///< empty while the new file has no name
    File m_file;
    int m_writeError = 0;
};

bool WriteFileAtomically(const QString& path, QByteArrayView content, FileAccess access = FileAccess::Keep);

} // namespace platform
