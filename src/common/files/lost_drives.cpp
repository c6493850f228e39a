#include "common/files/lost_drives.h"

#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "platform/file_system.h"
#include "platform/mount_points.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace {

std::mutex mountPointsLock;
std::map<QString, QString> mountPoints; ///< by folder, with a separator at its end

QStringList NotedMountPoints()
{
    const std::scoped_lock lock(mountPointsLock);
    QStringList noted;
    for (const auto& [folder, mountPoint] : mountPoints) {
        if (mountPoint.size() > 1 && !noted.contains(mountPoint))
            noted += mountPoint;
    }
    return noted;
}

} // namespace

void NoteDrive(const QString& folder)
{
    QString real = platform::ResolveLinks(ApplyPathSubstitutions(folder));
    while (real.size() > 1 && !IsDirectory(real))
        real.truncate(std::max<qsizetype>(real.lastIndexOf(u'/'), 1));
    const QString now = platform::GetMountPoint(real);
    const std::scoped_lock lock(mountPointsLock);
    mountPoints[WithTrailingSeparator(folder)] = now;
}

bool HasLostDrive(const QString& folder)
{
    const QString real = ApplyPathSubstitutions(folder);
    const QString now = platform::GetMountPoint(real);
    if (now.isEmpty())
        return false;
    std::unique_lock lock(mountPointsLock);
    const QString known = mountPoints[WithTrailingSeparator(folder)];
    lock.unlock();
    // Whatever is mounted there instead is a drive, too. A link may lead elsewhere by now.
    if (known.size() > now.size() && platform::IsWithin(real, known) && platform::GetMountPoint(known) != known)
        return true;
    lock.lock();
    mountPoints[WithTrailingSeparator(folder)] = now;
    return false;
}

DriveAnswer AskDriveOf(const QString& path)
{
    return platform::AskDrive(ApplyPathSubstitutions(path));
}

bool IsAway(const QString& folder)
{
    return !IsDirectory(folder) || HasLostDrive(folder);
}

bool IsDriveAway(const QString& path)
{
    if (path.isEmpty())
        return false;
    const QString folder = platform::ResolveLinks(ApplyPathSubstitutions(path));
    if (folder.isEmpty())
        return true;
    const auto holdsIt = [&](const QString& mountPoint) { return (folder + u'/').startsWith(mountPoint + u'/'); };
    const auto isLost = [&](const QString& mountPoint) {
        return holdsIt(mountPoint) && platform::GetMountPoint(mountPoint) != mountPoint;
    };
    if (std::ranges::any_of(platform::GetMissingMountPoints(), holdsIt) ||
        std::ranges::any_of(NotedMountPoints(), isLost))
        return true;
    NoteDrive(path);
    return false;
}
