#pragma once

#include "platform/file_error.h"

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

#include <cstdint>
#include <memory>
#include <optional>

namespace platform {

class Drive;
struct FileOnDrive;

/// Always binary: line ends are never translated.
enum class OpenMode {
    Read,         ///< "rb"
    Write,        ///< "wb": created or emptied
    Append,       ///< "ab": created when missing, every write goes to the end
    ReadWrite,    ///< "r+b": must exist
    WriteRead,    ///< "w+b": created or emptied
    AppendRead,   ///< "a+b"
    OpenOrCreate, ///< like ReadWrite, but created when missing
    CreateNew,    ///< like WriteRead, but fails when the file exists
};

/// What others, in this process or another, may not do while the file is open. Kept with `flock`, so a plain
/// reader (OpenMode::Read with DenyNone) is never refused and a plain writer refuses nobody.
enum class Share {
    DenyAll = 0x10,
    DenyWrite = 0x20,
    DenyRead = 0x30,
    DenyNone = 0x40,
};

enum class SeekOrigin {
    Begin,
    Current,
    End
};

/// An open file with 64-bit positions; closed by its destructor. One thread at a time.
///
/// Nothing is buffered: every Write is a system call and its result is the truth, so collect small pieces first.
/// After a failure LastFileError() tells why. Outside platform/, open with OpenFileShared, which knows path macros.
class File {
public:
    File() = default;
    File(const QString& path, OpenMode mode, Share share = Share::DenyNone);
    File(File&& other) noexcept;
    File& operator=(File&& other) noexcept;
    ~File();

    bool IsOpen() const { return m_descriptor >= 0; }
    explicit operator bool() const { return IsOpen(); }
    /// False when the system reports a late write error, as network drives do.
    bool Close();

    /// The count read, which is less than `size` only at the end of the file; -1 on failure.
    std::int64_t Read(void* data, std::int64_t size);
    /// As Read, from `position`, and without moving the file position.
    std::int64_t ReadAt(std::int64_t position, void* data, std::int64_t size) const;
    /// Up to `size` bytes; empty at the end or on failure.
    QByteArray Read(std::int64_t size);
    /// Everything from the position on.
    std::optional<QByteArray> ReadAll();

    /// True when all was written. After a failure a part may be in the file.
    bool Write(const void* data, std::int64_t size);
    bool Write(QByteArrayView data) { return Write(data.data(), data.size()); }
    /// As Write, at `position`, and without moving the file position. Not for the append modes.
    bool WriteAt(std::int64_t position, QByteArrayView data);

    bool Seek(std::int64_t offset, SeekOrigin origin = SeekOrigin::Begin);
    /// 0 when not open.
    std::int64_t Position() const;
    std::int64_t Size() const;
    /// Cuts the file or extends it with zero bytes.
    bool Truncate(std::int64_t size);
    /// Returns when the data is on the disk.
    bool Sync();

private:
    friend class AtomicFile;

    /// `drive` is null for a local disk.
    File(int descriptor, Drive* drive);

    int m_descriptor = -1;
    std::shared_ptr<FileOnDrive> m_onDrive; ///< null for a local disk
};

} // namespace platform
