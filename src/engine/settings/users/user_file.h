#pragma once

#include <QString>

// The user file and the password history beside it. An editor reads with the lock, changes the records (ChangeUsers),
// and then either writes or releases the lock. Made for the GUI thread; calls from others are serialised.

enum class UserFileResult : int {
    Failed = 0, ///< unreadable or damaged
    Read = 1,
    Missing = 2,
    Refused = 3, ///< another instance is editing it, or access is denied
};

struct UserFileReadOptions {
    bool lock = false;  ///< keeps other instances from writing until WriteUserFile or ReleaseUserFileLock
    bool quiet = false; ///< no message about a damaged file
};

/// Reads the user file, then the history. Any result but Read leaves the records as they were, and takes no lock.
UserFileResult ReadUserFile(UserFileReadOptions options = {});

/// Replaces the file as a whole, makes the backup copy and ends the lock. Without a lock of its own it fails while
/// another instance holds one. False, with the old file and its backup untouched, on any failure: tell the user.
[[nodiscard]] bool WriteUserFile();

void ReleaseUserFileLock();

UserFileResult ReadUserHistoryFile();
/// An empty history leaves the file as it is.
[[nodiscard]] bool WriteUserHistoryFile();

/// The paths follow the settings and the backup switch. Any thread.
QString UserFileFolder();
QString UserFilePath();
QString UserHistoryFilePath();

/// For an administration that was left on purpose: its loss is no failure. The backup may be all that remains of it.
void PutUserFileBackupAside();

/// From now on the backup copy is the user file, and the user administration is shown read-only.
void SetUseBackupUserFile(bool on);
bool IsUsingBackupUserFile();

/// The start-up's reading: falls back on the backup copy, also of a file that was lost, after a question unless
/// nobody may be there. False when the program must not start.
bool ReadUserFileAtStartup();
