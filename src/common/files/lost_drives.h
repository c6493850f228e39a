#pragma once

#include <QString>

// Drives that are unmounted while the program uses them. What is written then would go into the folder that is left
// under the drive, and be hidden when it is back. Any thread.

/// Takes the folder, or the place where it is to be, as it is now for the one that is meant.
void NoteDrive(const QString& folder);
/// Whether the drive that the folder was on has been unmounted. False for a folder that does not exist, or that was
/// never asked for.
bool HasLostDrive(const QString& folder);
/// That, or there is no such folder.
bool IsAway(const QString& folder);
/// Whether the drive on which the file or folder belongs is not mounted: one that was noted, or that the system lists.
/// The path itself need not exist yet; the drive is noted for it.
bool IsDriveAway(const QString& path);

/// Whether the file's drive has answered nothing for so long that calls to it fail at once. Never waits.
bool IsDriveSilent(const QString& path);
/// Whether it has shown no sign of life for so long that it seldom comes back soon.
bool IsDriveLost(const QString& path);
/// Whether one that serves others as well has to put off what needs the file's drive, as it is not known to answer.
bool IsDriveLate(const QString& path);
inline bool IsAnswering(const QString& path)
{
    return !IsDriveLate(path) && !IsDriveSilent(path);
}
