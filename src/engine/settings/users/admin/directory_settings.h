#pragma once

#include "engine/settings/users/user_records.h"

// What a change of the directory (LDAP) settings needs beside the commit of admin_settings.h. GUI thread only.

/// Whether the slot's directory login is also another slot's, or that of a user with the slot's user ID.
bool IsDirectoryLoginAmbiguous(const UserAdminSettings& settings, int slot);

/// Whether the change concerns the administrators' way in, so that one of them has to confirm it.
bool NeedsAdministratorConfirmation(const UserAdminSettings& now, const UserAdminSettings& old);

/// Whether this is an administrator's own login, or his directory login under the new `settings`. Tells the user why
/// it is not.
bool ConfirmAsAdministrator(const UserAdminSettings& settings, const QString& name, const QString& userId,
                            const QString& password);

/// Whether the kind of verification or of the connection differs, after which somebody has to log in anew.
bool HasVerificationChanged(const UserAdminSettings& now, const UserAdminSettings& old);

/// The audit texts.
QStringList DescribeDirectoryChanges(const UserAdminSettings& now, const UserAdminSettings& old);
