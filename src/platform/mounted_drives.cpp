#include "platform/mounted_drives.h"

#include "platform/drive.h"
#include "platform/native_names.h"

#include <QFile>
#include <QStringList>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

namespace platform {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

namespace {

bool MayHang(const QByteArray& fileSystem)
{
    constexpr std::array Types = {"afs",    "autofs", "ceph", "cifs", "coda", "fuse",  "fuseblk",
                                  "lustre", "ncpfs",  "nfs",  "nfs4", "smb3", "smbfs", "9p"};
    return fileSystem.startsWith("fuse.") ||
           std::ranges::any_of(Types, [&](const char* type) { return fileSystem == type; });
}

Drive* MakeDrive(const QByteArray& root, const QByteArray& fileSystem)
{
    // The program that serves a disk answers nobody while it brings a large file there.
    if (fileSystem == "fuseblk")
        return new Drive(root, DriveKind::Disk, 10min);
    return new Drive(root, fileSystem.startsWith("fuse") ? DriveKind::Program : DriveKind::Server, 10s);
}

/// As the list of mounts has it, with a blank as "\040".
QByteArray Unescape(const QByteArray& field)
{
    constexpr int Digits = 3;
    QByteArray text;
    for (qsizetype at = 0; at < field.size(); ++at) {
        bool isCode = false;
        const int code = field[at] == '\\' ? field.mid(at + 1, Digits).toInt(&isCode, 8) : 0;
        text += isCode ? static_cast<char>(code) : field[at];
        at += isCode ? Digits : 0;
    }
    return text;
}

/// The drives that may hang, by the folder where they are mounted.
using MountedDrives = std::map<QString, Drive*>;

/// Never destroyed, since calls to them may still hang when the program ends.
class Drives {
public:
    std::shared_ptr<const MountedDrives> Mounted()
    {
        const std::scoped_lock lock(m_lock);
        // Each call for a file comes here, while drives come and go once in a while.
        const Clock::time_point now = Clock::now();
        if (m_list && now < m_nextLook)
            return m_list;
        m_nextLook = now + LookPause;
        // The system tells of a change without being asked for the list.
        pollfd change{.fd = m_mounts, .events = POLLPRI, .revents = 0};
        if (!m_list || poll(&change, 1, 0) > 0)
            Read();
        return m_list;
    }
    void Add(const QString& folder, Drive* drive)
    {
        const std::scoped_lock lock(m_lock);
        m_standIns[folder.toCaseFolded()] = drive;
        m_list.reset();
    }

private:
    static constexpr std::chrono::milliseconds LookPause = 100ms;

    void Read()
    {
        constexpr int MountId = 0, MountPoint = 4, FirstOption = 6;
        QByteArray text;
        std::array<char, 4096> part;
        ssize_t count = 0;
        lseek(m_mounts, 0, SEEK_SET);
        while ((count = read(m_mounts, part.data(), part.size())) > 0)
            text.append(part.data(), count);
        auto list = std::make_shared<MountedDrives>(m_standIns);
        for (const QByteArray& line : text.split('\n')) {
            const QList<QByteArray> fields = line.split(' ');
            const qsizetype dash = fields.indexOf("-", FirstOption);
            // Nothing goes on without the root.
            if (dash < 0 || dash + 1 >= fields.size() || fields[MountPoint] == "/" || !MayHang(fields[dash + 1]))
                continue;
            const QByteArray root = Unescape(fields[MountPoint]);
            // Another drive that is mounted there later does not wait for the calls to this one.
            Drive*& drive = m_known[fields[MountId] + ' ' + root];
            if (!drive)
                drive = MakeDrive(root, fields[dash + 1]);
            (*list)[QFile::decodeName(root).toCaseFolded()] = drive;
        }
        m_list = std::move(list);
    }

    std::mutex m_lock;
    const int m_mounts = open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC);
    std::map<QByteArray, Drive*> m_known;
    MountedDrives m_standIns;
    std::shared_ptr<const MountedDrives> m_list;
    Clock::time_point m_nextLook;
};

Drives& TheDrives()
{
    static Drives& drives = *new Drives;
    return drives;
}

std::optional<QString> ReadLink(const QString& path)
{
    std::array<char, PATH_MAX> target;
    const ssize_t length = readlink(QFile::encodeName(path).constData(), target.data(), target.size());
    return length > 0 ? std::optional(QFile::decodeName(QByteArray(target.data(), length))) : std::nullopt;
}

/// Follows the path up to the first of the drives, which is not asked for the rest.
Drive* Follow(QStringList names, const MountedDrives& drives)
{
    constexpr int MostLinks = 40;
    QString folder;
    for (int links = 0; !names.isEmpty() && links < MostLinks;) {
        const QString name = names.takeFirst();
        if (name == u".")
            continue;
        if (name == u"..") {
            folder.truncate(std::max<qsizetype>(folder.lastIndexOf('/'), 0));
            continue;
        }
        QString next = folder + '/' + name;
        if (const auto drive = drives.find(next.toCaseFolded()); drive != drives.end())
            return drive->second;
        std::optional<QString> target = ReadLink(next);
        if (!target && errno == ENOENT && !names.isEmpty()) {
            const std::optional<QString> spelling = FindSpelling(folder, name);
            if (!spelling)
                return nullptr;
            next = folder + '/' + *spelling;
            target = ReadLink(next);
        }
        if (!target) {
            folder = next;
            continue;
        }
        ++links;
        names = target->split('/', Qt::SkipEmptyParts) + names;
        if (target->startsWith('/'))
            folder.clear();
    }
    return nullptr;
}

} // namespace

Drive* FindDrive(const QString& path)
{
    if (Drive::BeingCalled() || path.isEmpty())
        return nullptr;
    const auto drives = TheDrives().Mounted();
    return drives->empty() ? nullptr : Follow(PathAsWritten(path).split('/', Qt::SkipEmptyParts), *drives);
}

void StandInForDrive(const QString& folder, std::function<void()> beforeCall, std::chrono::milliseconds longestSilence)
{
    TheDrives().Add(folder,
                    new Drive(QFile::encodeName(folder), DriveKind::Server, longestSilence, std::move(beforeCall)));
}

} // namespace platform
