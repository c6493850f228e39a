#pragma once

#include "engine/settings/users/users.h"

// The checks and the commit behind the administrator page and the directory settings. GUI thread only.

/// For each administrator, the password that was typed in place of the stored one.
using NewAdministratorPasswords = std::array<std::optional<QString>, AdministratorSlotCount>;

/// The settings as a page or dialog showed them and as the user left them. Only the differences are stored, so what
/// another instance has changed in the meantime stays.
struct AdminSettingsEdit {
    static AdminSettingsEdit FromCurrent();

    bool HasChanges() const { return edited != shown || newPasswords != NewAdministratorPasswords(); }
    /// Whether the first administrator has a password afterwards.
    bool LeavesAdministrationOn() const;

    UserAdminSettings shown;
    UserAdminSettings edited; ///< its passwords are not used
    NewAdministratorPasswords newPasswords;
};

/// The rules, the length and the history for one administrator's new password. Tells the user what is wrong.
bool CheckAdministratorPassword(const AdminSettingsEdit& edit, int slot);

struct AdminSettingsCommit {
    std::optional<QString> failure = {}; ///< the reason; nothing has changed then
    UserAdminSettings old = {};          ///< as the user file had them
    UserAdminSettings now = {};
};

/// Locks and reads the user file, applies the changes and writes it. Without the first administrator's password, the
/// users, the groups and the other administrators are cleared.
AdminSettingsCommit CommitAdminSettings(const AdminSettingsEdit& edit);

/// The audit texts of the administrator page's settings.
QStringList DescribeAdminChanges(const UserAdminSettings& now, const UserAdminSettings& old);

/// Reads the user file from the place to which it has moved. Where there is none, the administration is off.
void ReloadMovedUserFile();
