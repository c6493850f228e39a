#pragma once

#include "engine/settings/users/user_records.h"

#include <functional>

enum class UserChange {
    Written,
    NotFound,
    Failed, ///< the file could not be locked, read or written, and the record is as it was
};

/// Locks and re-reads the user file, changes the user of this name and writes the file. `change` returns false when
/// that is not the user it meant.
UserChange ChangeStoredUser(const QString& name, const std::function<bool(UserInfo&)>& change);

/// False when there is no such user, or the user file could not be changed.
bool DisableUser(const QString& name);
