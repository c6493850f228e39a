#include "platform/file.h"

#include "platform/native_names.h"

#include <array>
#include <cerrno>
#include <chrono>
#include <mutex>
#include <thread>
#include <utility>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {
namespace {

/// O_TRUNC is left out: a file is emptied only once its lock has been granted.
int OpenFlags(OpenMode mode)
{
    switch (mode) {
    case OpenMode::Read:
        return O_RDONLY;
    case OpenMode::Write:
        return O_WRONLY | O_CREAT;
    case OpenMode::Append:
        return O_WRONLY | O_CREAT | O_APPEND;
    case OpenMode::ReadWrite:
        return O_RDWR;
    case OpenMode::WriteRead:
    case OpenMode::OpenOrCreate:
        return O_RDWR | O_CREAT;
    case OpenMode::AppendRead:
        return O_RDWR | O_CREAT | O_APPEND;
    case OpenMode::CreateNew:
        return O_RDWR | O_CREAT | O_EXCL;
    }
    return O_RDONLY;
}

/// A plain writer takes the lock for a moment only, to see whether anybody denies writing. Others must not mistake
/// that moment for a conflict: within the process a mutex keeps them apart, another process is asked again.
bool TakeShareLock(int descriptor, ino_t inode, bool writes, Share share)
{
    constexpr int Attempts = 4;
    constexpr std::chrono::milliseconds Pause(2);
    static std::array<std::mutex, 61> mutexes;

    if (share == Share::DenyNone && !writes)
        return true;
    const int kind = share == Share::DenyWrite && !writes ? LOCK_SH : LOCK_EX;
    for (int attempt = 0; attempt < Attempts; ++attempt) {
        if (attempt > 0)
            std::this_thread::sleep_for(Pause);
        const std::scoped_lock lock(mutexes[inode % mutexes.size()]);
        if (flock(descriptor, kind | LOCK_NB) == 0) {
            if (share == Share::DenyNone)
                flock(descriptor, LOCK_UN);
            return true;
        }
        // A file system without locks must stay usable.
        if (errno != EWOULDBLOCK)
            return true;
    }
    return FailWith(EACCES, FileError::SharingViolation);
}

bool PrepareOpened(int descriptor, OpenMode mode, Share share)
{
    struct stat status;
    if (fstat(descriptor, &status) != 0)
        return FailWith(errno);
    if (S_ISDIR(status.st_mode))
        return FailWith(EISDIR);
    if (!S_ISREG(status.st_mode))
        return true;
    const bool writes = mode != OpenMode::Read;
    // The system would let root write to a read-only file.
    if (writes && !(status.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)))
        return FailWith(EACCES);
    if (!TakeShareLock(descriptor, status.st_ino, writes, share))
        return false;
    const bool empties = mode == OpenMode::Write || mode == OpenMode::WriteRead;
    return !empties || ftruncate(descriptor, 0) == 0 || FailWith(errno);
}

/// Repeats `step(done)` until `size` bytes have passed or it gives 0. The count, or -1.
template <class Step>
std::int64_t Transfer(std::int64_t size, Step step)
{
    std::int64_t done = 0;
    while (done < size) {
        const ssize_t count = step(done);
        if (count == 0)
            break;
        if (count > 0) {
            done += count;
        } else if (errno != EINTR) {
            FailWith(errno);
            return -1;
        }
    }
    return done;
}

bool WroteAll(std::int64_t count, std::int64_t size)
{
    return count >= 0 && (count == size || FailWith(ENOSPC));
}

} // namespace

File::File(const QString& path, OpenMode mode, Share share)
{
    const QByteArray name = NativeName(path);
    m_descriptor = TEMP_FAILURE_RETRY(open(name.constData(), OpenFlags(mode) | O_CLOEXEC | O_NOCTTY, DEFFILEMODE));
    if (m_descriptor < 0) {
        const int code = errno;
        if (code == ENOENT && access(ParentOf(name).constData(), F_OK) != 0)
            FailWith(code, FileError::PathNotFound);
        else
            FailWith(code);
    } else if (!PrepareOpened(m_descriptor, mode, share)) {
        close(std::exchange(m_descriptor, -1));
    }
}

File::File(File&& other) noexcept : m_descriptor(std::exchange(other.m_descriptor, -1)) {}

File& File::operator=(File&& other) noexcept
{
    if (this != &other) {
        Close();
        m_descriptor = std::exchange(other.m_descriptor, -1);
    }
    return *this;
}

File::~File()
{
    Close();
}

bool File::Close()
{
    return !IsOpen() || close(std::exchange(m_descriptor, -1)) == 0 || FailWith(errno);
}

std::int64_t File::Read(void* data, std::int64_t size)
{
    char* bytes = static_cast<char*>(data);
    return Transfer(size, [&](std::int64_t done) { return read(m_descriptor, bytes + done, size - done); });
}

std::int64_t File::ReadAt(std::int64_t position, void* data, std::int64_t size) const
{
    char* bytes = static_cast<char*>(data);
    return Transfer(size,
                    [&](std::int64_t done) { return pread(m_descriptor, bytes + done, size - done, position + done); });
}

QByteArray File::Read(std::int64_t size)
{
    // The size may come from a damaged file, so no more is allocated than there is to read.
    QByteArray data(std::max<std::int64_t>(std::min(size, Size() - Position()), 0), Qt::Uninitialized);
    data.resize(std::max<std::int64_t>(Read(data.data(), data.size()), 0));
    return data;
}

std::optional<QByteArray> File::ReadAll()
{
    // The file may grow meanwhile, and those under /proc report no size.
    constexpr std::int64_t Reserve = 4096;
    QByteArray data;
    for (std::int64_t wanted = std::max<std::int64_t>(Size() - Position(), 0) + Reserve;; wanted = data.size()) {
        const qsizetype before = data.size();
        data.resize(before + wanted);
        const std::int64_t count = Read(data.data() + before, wanted);
        if (count < 0)
            return std::nullopt;
        data.resize(before + count);
        if (count < wanted)
            return data;
    }
}

bool File::Write(const void* data, std::int64_t size)
{
    const char* bytes = static_cast<const char*>(data);
    const auto step = [&](std::int64_t done) { return write(m_descriptor, bytes + done, size - done); };
    return WroteAll(Transfer(size, step), size);
}

bool File::WriteAt(std::int64_t position, QByteArrayView data)
{
    const auto step = [&](std::int64_t done) {
        return pwrite(m_descriptor, data.data() + done, data.size() - done, position + done);
    };
    return WroteAll(Transfer(data.size(), step), data.size());
}

bool File::Seek(std::int64_t offset, SeekOrigin origin)
{
    const int whence = origin == SeekOrigin::Begin ? SEEK_SET : origin == SeekOrigin::Current ? SEEK_CUR : SEEK_END;
    return lseek(m_descriptor, offset, whence) >= 0 || FailWith(errno);
}

std::int64_t File::Position() const
{
    return std::max<std::int64_t>(lseek(m_descriptor, 0, SEEK_CUR), 0);
}

std::int64_t File::Size() const
{
    struct stat status;
    return fstat(m_descriptor, &status) == 0 ? status.st_size : 0;
}

bool File::Truncate(std::int64_t size)
{
    return TEMP_FAILURE_RETRY(ftruncate(m_descriptor, size)) == 0 || FailWith(errno);
}

bool File::Sync()
{
    return TEMP_FAILURE_RETRY(fdatasync(m_descriptor)) == 0 || FailWith(errno);
}

} // namespace platform
