#pragma once

#include "platform/drive_calls.h"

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

using platform::DriveAnswer;

/// Whether the file's drive is there, asked before others wait for it as well. Waits a second at most.
DriveAnswer AskDriveOf(const QString& path);
inline bool IsAnswering(const QString& path)
{
    return AskDriveOf(path) == DriveAnswer::Prompt;
}
