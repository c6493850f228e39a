#include "common/files/lost_drives.h"

#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "platform/drive.h"
#include "platform/file_error.h"
#include "platform/file_system.h"
#include "platform/mount_points.h"
#include "platform/mounted_drives.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>

namespace {

struct NotedDrive {
    QString mountPoint;
    std::uint64_t mountId = 0; ///< 0 until it was asked for
};

std::mutex drivesLock;
std::map<QString, NotedDrive> drives; ///< by folder, with a separator at its end

QStringList NotedMountPoints()
{
    const std::scoped_lock lock(drivesLock);
    QStringList noted;
    for (const auto& [folder, drive] : drives) {
        if (drive.mountPoint.size() > 1 && !noted.contains(drive.mountPoint))
            noted += drive.mountPoint;
    }
    return noted;
}

/// Both without links.
bool Holds(const QString& mountPoint, const QString& folder)
{
    return (folder + u'/').startsWith(mountPoint + u'/');
}

void Note(const QString& folder, std::uint64_t mountId)
{
    QString real = platform::ResolveLinks(ApplyPathSubstitutions(folder));
    while (real.size() > 1 && !IsDirectory(real))
        real.truncate(std::max<qsizetype>(real.lastIndexOf(u'/'), 1));
    const QString now = platform::GetMountPoint(real);
    if (now.isEmpty())
        return;
    const std::scoped_lock lock(drivesLock);
    drives[WithTrailingSeparator(folder)] = {now, mountId};
}

platform::Drive* DriveOf(const QString& path)
{
    return platform::FindDrive(ApplyPathSubstitutions(path));
}

} // namespace

void NoteDrive(const QString& folder)
{
    Note(folder, 0);
}

bool HasUnmountedDrive(const QString& folder)
{
    const std::uint64_t mountId = platform::GetMountId(ApplyPathSubstitutions(folder));
    std::unique_lock lock(drivesLock);
    const auto [known, knownId] = drives[WithTrailingSeparator(folder)];
    lock.unlock();
    // This is asked before each write, and to look for the mount point takes ten times as long.
    if (mountId != 0 && mountId == knownId)
        return false;
    // A link may lead elsewhere by now.
    const QString real = platform::ResolveLinks(ApplyPathSubstitutions(folder));
    // A mount point that is in use without a drive needs none, also for folders that are yet to be made there. A folder
    // that is there already tells so even where the mount point may not be listed.
    const auto awaitsDrive = [&](const QString& mountPoint) {
        return Holds(mountPoint, real) && (mountPoint == real || !IsDirectory(real)) &&
               !FileExists(JoinPath(mountPoint, "*"));
    };
    // Whatever is mounted there instead is a drive, too.
    const auto isLost = [&] {
        return known.size() > platform::GetMountPoint(real).size() && Holds(known, real) &&
               platform::GetMountPoint(known) != known;
    };
    if (std::ranges::any_of(platform::GetMissingMountPoints(), awaitsDrive) || isLost())
        return !platform::FailWith(ENODEV);
    Note(folder, mountId);
    return false;
}

bool IsDriveSilent(const QString& path)
{
    const platform::Drive* const drive = DriveOf(path);
    return drive && drive->IsSilent();
}

bool IsDriveLongSilent(const QString& path)
{
    platform::Drive* const drive = DriveOf(path);
    return drive && drive->IsLongSilent();
}

bool IsDriveLate(const QString& path)
{
    platform::Drive* const drive = DriveOf(path);
    return drive && drive->IsLate();
}

bool IsAway(const QString& folder)
{
    return !IsDirectory(folder) || HasUnmountedDrive(folder);
}

bool IsDriveAway(const QString& path)
{
    if (path.isEmpty())
        return false;
    const QString folder = platform::ResolveLinks(ApplyPathSubstitutions(path));
    if (folder.isEmpty())
        return true;
    const auto holdsIt = [&](const QString& mountPoint) { return Holds(mountPoint, folder); };
    const auto isLost = [&](const QString& mountPoint) {
        return holdsIt(mountPoint) && platform::GetMountPoint(mountPoint) != mountPoint;
    };
    if (std::ranges::any_of(platform::GetMissingMountPoints(), holdsIt) ||
        std::ranges::any_of(NotedMountPoints(), isLost))
        return true;
    NoteDrive(path);
    return false;
}
