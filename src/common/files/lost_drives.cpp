#include "common/files/lost_drives.h"

#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "platform/file_system.h"

#include <map>
#include <mutex>

namespace {

std::mutex mountPointsLock;
std::map<QString, QString> mountPoints; ///< by folder, with a separator at its end

} // namespace

void NoteDrive(const QString& folder)
{
    const QString now = platform::GetMountPoint(ApplyPathSubstitutions(folder));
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
