#pragma once

#include <QString>

// Drives that are silent, or not mounted. What is written while one is not mounted goes into the folder that is left
// under it, and is hidden when it is back. Any thread. Which question to ask depends on what is to be done:
//
//   write into a folder                           HasUnmountedDrive
//   put something there for good, as a batch      IsDriveAway, which also doubts a folder that is in use
//   take a file that is not found for deleted     IsAway
//   use the drive on a thread that serves others  IsAnswering, if that can wait until the drive is back;
//                                                 IsDriveLate, if it is rather to fail in the end
//   look in passing, or again and again           IsDriveSilent, which asks no drive

/// Takes the drive that is now mounted where the folder is, or is to be, for the one on which it belongs.
void NoteDrive(const QString& folder);
/// Whether the drive that the folder was on has been unmounted, or the system has yet to mount its first one. If so,
/// the last error is ENODEV. A folder that is in use without a drive that the system lists needs none.
bool HasUnmountedDrive(const QString& folder);
/// Whether there is no such folder, or its drive has been unmounted.
bool IsAway(const QString& folder);
/// Whether the drive on which the file or folder belongs is not mounted: one that was noted, or that the system lists.
/// The path itself need not exist yet; the drive is noted for it.
bool IsDriveAway(const QString& path);

/// Whether the file's drive has answered nothing for so long that calls to it fail at once. Never waits.
bool IsDriveSilent(const QString& path);
/// Whether the file's drive has been silent for so long that it seldom comes back soon.
bool IsDriveLongSilent(const QString& path);
/// Whether the file's drive is not known to answer, so that a thread that serves others as well puts off what needs it.
bool IsDriveLate(const QString& path);
inline bool IsAnswering(const QString& path)
{
    return !IsDriveLate(path) && !IsDriveSilent(path);
}
