#include "platform/atomic_file.h"

#include "platform/drive_calls.h"
#include "platform/native_names.h"
#include "platform/owned_descriptor.h"

#include <QFileInfo>
#include <QRandomGenerator>

#include <cerrno>
#include <cstdio>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {
namespace {

constexpr mode_t OwnerOnlyMode = S_IRUSR | S_IWUSR;

struct Target {
    QByteArray name;
    bool exists = false;
    struct stat status = {};
};

/// Asks a slow drive only once for a file that is there as written.
Target FindTarget(const QString& path)
{
    Target target;
    const auto look = [&target](auto ask) { target.exists = ask(target.name.constData(), &target.status) == 0; };
    if (path.isEmpty() || path.contains(QChar::Null))
        return target;
    target.name = QFile::encodeName(PathAsWritten(path));
    look(lstat);
    if (!target.exists && errno == ENOENT) {
        const SpelledName other = NameInOtherCase(path);
        target.name = other.name;
        if (other.isThere)
            look(lstat);
    }
    // A link stays a link: the file it points to is replaced.
    if (target.exists && S_ISLNK(target.status.st_mode)) {
        const QString real = QFileInfo(QFile::decodeName(target.name)).canonicalFilePath();
        if (!real.isEmpty())
            target.name = QFile::encodeName(real);
        look(stat);
    }
    return target;
}

QByteArray TemporaryNameBeside(const QByteArray& target)
{
    return ParentOf(target) + "/.zelk-" + QByteArray::number(QRandomGenerator::system()->generate64(), 16) + ".tmp";
}

QByteArray DescriptorLink(int descriptor)
{
    return "/proc/self/fd/" + QByteArray::number(descriptor);
}

/// A file without a name vanishes with its process, so a kill or a power cut leaves no half-written copy behind.
/// -1 where the file system has no such files, or they could not be given a name later.
int CreateNameless(const QByteArray& folder, mode_t mode)
{
    const int descriptor = open(folder.constData(), O_TMPFILE | O_RDWR | O_CLOEXEC, mode);
    if (descriptor < 0 || access(DescriptorLink(descriptor).constData(), F_OK) == 0)
        return descriptor;
    close(descriptor);
    return -1;
}

bool MayReplace(const QString& path, const struct stat& status)
{
    if (!S_ISREG(status.st_mode))
        return FailWith(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    return File(path, OpenMode::ReadWrite).IsOpen();
}

struct NewFile {
    NewFile() = default;
    NewFile(NewFile&& other) noexcept
        : target(std::move(other.target)), temporary(std::exchange(other.temporary, {})), file(std::move(other.file))
    {
    }
    ~NewFile()
    {
        if (!temporary.isEmpty())
            unlink(temporary.constData());
    }

    QByteArray target;
    QByteArray temporary; ///< deleted unless it is taken
    OwnedDescriptor file;
};

NewFile CreateBeside(const QString& path, FileAccess access)
{
    NewFile created;
    const auto [target, exists, old] = FindTarget(path);
    created.target = target;
    if (target.isEmpty()) {
        FailWith(ENOENT);
        return created;
    }
    if (exists && !MayReplace(path, old))
        return created;

    const bool ownerOnly = access == FileAccess::OwnerOnly;
    const mode_t mode = ownerOnly ? OwnerOnlyMode : DEFFILEMODE;
    QByteArray temporary;
    int descriptor = CreateNameless(ParentOf(target), mode);
    if (descriptor < 0) {
        temporary = TemporaryNameBeside(target);
        descriptor = open(temporary.constData(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    }
    if (descriptor < 0) {
        errno == ENOENT ? FailWith(ENOENT, FileError::PathNotFound) : FailWith(errno);
        return created;
    }
    created.temporary = temporary;
    created.file.Reset(descriptor);
    if (!exists && !ownerOnly)
        ShareNewFile(descriptor, target);
    struct stat now;
    if (!exists || fstat(descriptor, &now) != 0)
        return created;
    // Mostly nothing differs, and a slow drive need not be asked.
    const bool hasOwner = now.st_uid == old.st_uid && now.st_gid == old.st_gid;
    // Only root may give a file away; anybody else keeps at least its group.
    if (!hasOwner && fchown(descriptor, old.st_uid, old.st_gid) != 0)
        std::ignore = fchown(descriptor, static_cast<uid_t>(-1), old.st_gid);
    if (!ownerOnly && (!hasOwner || ((now.st_mode ^ old.st_mode) & ACCESSPERMS) != 0))
        fchmod(descriptor, old.st_mode & ACCESSPERMS);
    return created;
}

} // namespace

AtomicFile::AtomicFile(const QString& path, FileAccess access) : m_drive(FindDrive(path))
{
    NewFile created = CallDrive(m_drive, [path, access] { return CreateBeside(path, access); });
    m_target = created.target;
    m_temporary = std::exchange(created.temporary, {});
    m_file = File(created.file.Take(), m_drive);
}

AtomicFile::~AtomicFile()
{
    if (m_temporary.isEmpty())
        return;
    const auto remove = [name = m_temporary] { return unlink(name.constData()) == 0; };
    CallDrive(m_drive, remove, false, DriveCall::CleanUp);
}

bool AtomicFile::Write(QByteArrayView data)
{
    if (m_file && m_writeError == 0 && !m_file.Write(data))
        m_writeError = LastErrorCode();
    return m_file && m_writeError == 0;
}

bool AtomicFile::Commit()
{
    if (m_writeError != 0)
        return FailWith(m_writeError);
    if (!m_file)
        return false;
    if (!m_file.Sync() || !GiveTemporaryName() || !m_file.Close()) {
        m_writeError = LastErrorCode();
        return false;
    }
    const auto replace = [from = m_temporary, to = m_target] {
        if (std::rename(from.constData(), to.constData()) != 0)
            return FailWith(errno);
        SyncFolder(ParentOf(to));
        return true;
    };
    if (!CallDrive(m_drive, replace))
        return false;
    m_temporary.clear();
    return true;
}

/// Only a file with a name can be renamed over another.
bool AtomicFile::GiveTemporaryName()
{
    if (!m_temporary.isEmpty())
        return true;
    const QByteArray name = TemporaryNameBeside(m_target);
    const auto give = [name, link = DescriptorLink(m_file.m_descriptor)] {
        return linkat(AT_FDCWD, link.constData(), AT_FDCWD, name.constData(), AT_SYMLINK_FOLLOW) == 0 ||
               FailWith(errno);
    };
    if (!CallDrive(m_drive, give))
        return false;
    m_temporary = name;
    return true;
}

bool WriteFileAtomically(const QString& path, QByteArrayView content, FileAccess access)
{
    AtomicFile file(path, access);
    return file.Write(content) && file.Commit();
}

} // namespace platform
