#pragma once

#include "engine/settings/users/users.h"

// How the settings pages change the user file without undoing what another instance has written. GUI thread only.

inline constexpr char CannotWriteUserFile[] = "Cannot write userfile to specified path!";

/// Reads the file anew and keeps other instances from writing it, until StoreUsers or ReleaseUserFileLock. A file that
/// does not exist yet is no obstacle. Gives the reason, for the user, when it fails.
[[nodiscard]] std::optional<QString> LockUserFile();

/// Publishes the change and writes the user file, which ends the lock, and the password history. Gives the reason when
/// the user file could not be written; the records are then as before.
[[nodiscard]] std::optional<QString> StoreUsers(const std::function<void(UserAdministration&)>& change);

/// The history's entry for an account as it is now. Without the password in readable form, as when only the user ID
/// has changed, it carries on the account's latest entry.
UserHistoryInfo MakeHistoryEntry(const UserHistoryInfo& account, const std::optional<QString>& newPassword,
                                 const std::vector<UserHistoryInfo>& history);

/// Records a changed program setting in the audit trail.
void AuditAdministration(const QString& text);
