#include "platform/mount_points.h"

#include "platform/drive_calls.h"
#include "platform/native_names.h"

#include <QDir>
#include <QFile>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include <fcntl.h>
#include <mntent.h>
#include <sys/stat.h>

namespace platform {
namespace {

QStringList ReadMountPoints(const char* table)
{
    QStringList mountPoints;
    const std::unique_ptr<FILE, decltype(&endmntent)> file(setmntent(table, "re"), &endmntent);
    std::array<char, 4096> line;
    for (mntent entry; file && getmntent_r(file.get(), &entry, line.data(), line.size());) {
        // Swap space has none. In a list written by hand, a slash may follow.
        if (entry.mnt_dir[0] == '/')
            mountPoints += QDir::cleanPath(QFile::decodeName(entry.mnt_dir));
    }
    return mountPoints;
}

} // namespace

QStringList GetMissingMountPoints()
{
    QStringList planned = ReadMountPoints("/etc/fstab");
    if (!planned.isEmpty()) {
        const QStringList mounted = ReadMountPoints("/proc/self/mounts");
        planned.removeIf([&](const QString& mountPoint) { return mountPoint == "/" || mounted.contains(mountPoint); });
    }
    return planned;
}

QStringList GetVolumes()
{
    QStringList volumes = ReadMountPoints("/proc/self/mounts");
    volumes.removeIf([](const QString& folder) {
        constexpr std::array OwnFolders = {"/dev", "/proc", "/sys", "/var/run", "/var/lock"};
        return std::ranges::any_of(
            OwnFolders, [&](const char* own) { return (folder + u'/').startsWith(QLatin1String(own) + u'/'); });
    });
    return volumes;
}

QString ResolveLinks(const QString& path)
{
    return CallDrive(FindDrive(path), [path] {
        const QByteArray name = NativeName(path);
        for (QByteArray there = name; there.size() > 1; there = ParentOf(there)) {
            const std::unique_ptr<char, decltype(&std::free)> real(realpath(there.constData(), nullptr), &std::free);
            if (real)
                return QFile::decodeName(real.get() + name.sliced(there.size()));
        }
        return QFile::decodeName(name);
    });
}

std::uint64_t GetMountId(const QString& folder)
{
    return CallDrive(FindDrive(folder), [folder]() -> std::uint64_t {
        // This is asked before each write, and the system knows it without asking the drive. With the slash, an
        // automounter mounts what it only shows so far.
        const auto ask = [](const QByteArray& name, struct statx& status) {
            return statx(AT_FDCWD, (name + '/').constData(), AT_STATX_DONT_SYNC, STATX_MNT_ID, &status);
        };
        struct statx status;
        int result = ask(QFile::encodeName(PathAsWritten(folder)), status);
        if (result != 0 && errno == ENOENT)
            result = ask(NameInOtherCase(folder).name, status);
        return result == 0 && (status.stx_mask & STATX_MNT_ID) != 0 ? status.stx_mnt_id : 0;
    });
}

} // namespace platform
