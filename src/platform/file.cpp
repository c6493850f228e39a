#include "platform/file.h"

#include "platform/drive_calls.h"
#include "platform/native_names.h"
#include "platform/owned_descriptor.h"

#include <QFile>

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

/// An open file on a drive that may hang.
struct FileOnDrive {
    Drive& drive;
    bool isLost = false; ///< A call was left behind, so its position and content are uncertain.
};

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
        Drive* const drive = Drive::BeingCalled();
        const std::scoped_lock lock(drive ? drive->ShareLock() : mutexes[inode % mutexes.size()]);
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
    // What the system has learnt by opening the file is enough. A slow drive need not be asked once more.
    struct statx status;
    if (statx(descriptor, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, STATX_TYPE | STATX_MODE | STATX_INO, &status) != 0)
        return FailWith(errno);
    if (S_ISDIR(status.stx_mode))
        return FailWith(EISDIR);
    if (!S_ISREG(status.stx_mode))
        return true;
    const bool writes = mode != OpenMode::Read;
    // The system would let root write to a read-only file.
    if (writes && !(status.stx_mode & (S_IWUSR | S_IWGRP | S_IWOTH)))
        return FailWith(EACCES);
    if (!TakeShareLock(descriptor, status.stx_ino, writes, share))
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

/// Who cannot open a lock file would take it for free.
constexpr mode_t LockFileMode = S_IRUSR | S_IWUSR | S_IRGRP | S_IROTH;

OwnedDescriptor Open(const QString& path, OpenMode mode, Share share)
{
    const int flags = OpenFlags(mode) | O_CLOEXEC | O_NOCTTY;
    const auto openAs = [flags](const QByteArray& name, int without = 0) {
        return OwnedDescriptor(TEMP_FAILURE_RETRY(open(name.constData(), flags & ~without, DEFFILEMODE)));
    };
    // Mostly the file is there as written, or nowhere, and a slow drive need not be asked twice.
    const bool mayExist = mode != OpenMode::CreateNew && !path.isEmpty() && !path.contains(QChar::Null);
    const QByteArray written = mayExist ? QFile::encodeName(PathAsWritten(path)) : QByteArray();
    OwnedDescriptor file = mayExist ? openAs(written, O_CREAT) : OwnedDescriptor();
    QByteArray name = written;
    if (file.Get() < 0 && (!mayExist || errno == ENOENT)) {
        const SpelledName other = mayExist ? NameInOtherCase(path) : SpelledName{NativeName(path), false};
        name = other.name;
        if (other.isThere || (flags & O_CREAT) != 0)
            file.Reset(openAs(name).Take());
        else
            errno = ENOENT;
        if (file.Get() >= 0 && !other.isThere)
            ShareNewFile(file.Get(), name, share == Share::DenyAll ? LockFileMode : 0);
    }
    if (file.Get() < 0) {
        const int code = errno;
        if (code == ENOENT && access(ParentOf(name).constData(), F_OK) != 0)
            FailWith(code, FileError::PathNotFound);
        else
            FailWith(code);
    } else if (!PrepareOpened(file.Get(), mode, share)) {
        return OwnedDescriptor();
    }
    return file;
}

/// What one call to a drive that may hang takes at most.
constexpr std::int64_t LargestPart = 1 << 20;

/// While the system takes in what is written, it may let no other thread have the processor, not even the
/// measurement's.
constexpr std::int64_t LargestWrite = 1 << 16;

/// `call` must own what it uses. A file whose call was left behind is of no more use.
template <class Call>
std::invoke_result_t<Call> CallForFile(FileOnDrive& file, Call call, std::invoke_result_t<Call> ifSilent,
                                       DriveCall kind = DriveCall::Normal)
{
    if (file.isLost) {
        FailWith(ETIMEDOUT);
        return ifSilent;
    }
    // An earlier error stays the last one while all goes well, as without a drive that may hang.
    const int earlierCode = LastErrorCode();
    const FileError earlierError = LastFileError();
    FailWith(0);
    auto result = CallDrive(&file.drive, std::move(call), std::move(ifSilent), kind);
    file.isLost = LastErrorCode() == ETIMEDOUT;
    if (LastErrorCode() == 0)
        FailWith(earlierCode, earlierError);
    return result;
}

/// `step(bytes, size)` reads a part. As the system call, with `errno`. `file` is null for a local disk.
template <class Step>
ssize_t ReadPart(FileOnDrive* file, char* bytes, std::int64_t size, Step step)
{
    if (!file)
        return step(bytes, size);
    const auto read = [step, wanted = std::min(size, LargestPart)] {
        QByteArray part(wanted, Qt::Uninitialized);
        const ssize_t count = step(part.data(), wanted);
        if (count < 0)
            FailWith(errno);
        return std::pair(count, part);
    };
    const auto [count, part] = CallForFile(*file, read, std::pair(ssize_t{-1}, QByteArray()));
    if (count > 0)
        std::copy_n(part.constData(), count, bytes);
    errno = LastErrorCode();
    return count;
}

template <class Step>
ssize_t WritePart(FileOnDrive* file, const char* bytes, std::int64_t size, Step step)
{
    if (!file)
        return step(bytes, size);
    const auto write = [step, part = QByteArray(bytes, std::min(size, LargestWrite))] {
        const ssize_t count = step(part.constData(), part.size());
        if (count < 0)
            FailWith(errno);
        return count;
    };
    const ssize_t count = CallForFile(*file, write, -1);
    errno = LastErrorCode();
    return count;
}

/// A call that takes no data of the caller's.
template <class Call>
std::invoke_result_t<Call> Ask(FileOnDrive* file, Call call, std::invoke_result_t<Call> ifSilent = {})
{
    return file ? CallForFile(*file, std::move(call), ifSilent) : call();
}

} // namespace

File::File(int descriptor, Drive* drive)
    : m_descriptor(descriptor), m_onDrive(drive && descriptor >= 0 ? std::make_shared<FileOnDrive>(*drive) : nullptr)
{
}

File::File(const QString& path, OpenMode mode, Share share)
{
    Drive* const drive = FindDrive(path);
    *this = File(CallDrive(drive, [path, mode, share] { return Open(path, mode, share); }).Take(), drive);
}

File::File(File&& other) noexcept
    : m_descriptor(std::exchange(other.m_descriptor, -1)), m_onDrive(std::move(other.m_onDrive))
{
}

File& File::operator=(File&& other) noexcept
{
    if (this != &other) {
        Close();
        m_descriptor = std::exchange(other.m_descriptor, -1);
        m_onDrive = std::move(other.m_onDrive);
    }
    return *this;
}

File::~File()
{
    Close();
}

bool File::Close()
{
    if (!IsOpen())
        return true;
    const int descriptor = std::exchange(m_descriptor, -1);
    const auto closing = [descriptor] { return close(descriptor) == 0 || FailWith(errno); };
    const auto file = std::exchange(m_onDrive, nullptr);
    if (!file)
        return closing();
    return CallDrive(&file->drive, closing, false, DriveCall::CleanUp) && (!file->isLost || FailWith(ETIMEDOUT));
}

std::int64_t File::Read(void* data, std::int64_t size)
{
    char* bytes = static_cast<char*>(data);
    return Transfer(size, [&](std::int64_t done) {
        return ReadPart(m_onDrive.get(), bytes + done, size - done,
                        [file = m_descriptor](char* to, std::int64_t count) { return read(file, to, count); });
    });
}

std::int64_t File::ReadAt(std::int64_t position, void* data, std::int64_t size) const
{
    char* bytes = static_cast<char*>(data);
    return Transfer(size, [&](std::int64_t done) {
        return ReadPart(m_onDrive.get(), bytes + done, size - done,
                        [file = m_descriptor, at = position + done](char* to, std::int64_t count) {
                            return pread(file, to, count, at);
                        });
    });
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
    const auto step = [&](std::int64_t done) {
        return WritePart(m_onDrive.get(), bytes + done, size - done,
                         [file = m_descriptor](const char* from, std::int64_t count) {
                             return write(file, from, std::min(count, LargestWrite));
                         });
    };
    return WroteAll(Transfer(size, step), size);
}

bool File::WriteAt(std::int64_t position, QByteArrayView data)
{
    const auto step = [&](std::int64_t done) {
        return WritePart(m_onDrive.get(), data.data() + done, data.size() - done,
                         [file = m_descriptor, at = position + done](const char* from, std::int64_t count) {
                             return pwrite(file, from, std::min(count, LargestWrite), at);
                         });
    };
    return WroteAll(Transfer(data.size(), step), data.size());
}

bool File::Seek(std::int64_t offset, SeekOrigin origin)
{
    const int whence = origin == SeekOrigin::Begin ? SEEK_SET : origin == SeekOrigin::Current ? SEEK_CUR : SEEK_END;
    return Ask(m_onDrive.get(),
               [file = m_descriptor, offset, whence] { return lseek(file, offset, whence) >= 0 || FailWith(errno); });
}

std::int64_t File::Position() const
{
    return std::max<std::int64_t>(lseek(m_descriptor, 0, SEEK_CUR), 0);
}

std::int64_t File::Size() const
{
    return Ask(m_onDrive.get(), [file = m_descriptor]() -> std::int64_t {
        struct stat status;
        return fstat(file, &status) == 0 ? status.st_size : 0;
    });
}

bool File::Truncate(std::int64_t size)
{
    return Ask(m_onDrive.get(), [file = m_descriptor, size] {
        return TEMP_FAILURE_RETRY(ftruncate(file, size)) == 0 || FailWith(errno);
    });
}

bool File::Sync()
{
    return Ask(m_onDrive.get(),
               [file = m_descriptor] { return TEMP_FAILURE_RETRY(fdatasync(file)) == 0 || FailWith(errno); });
}

} // namespace platform
