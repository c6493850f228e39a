#pragma once

#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"

/// Switches the user administration on and logs in a user who holds only these rights.
inline void LogInWith(const std::vector<Right>& rights)
{
    ChangeUsers([&](UserAdministration& users) {
        users.settings.administrators.front().password = "secret";
        users.users.resize(1);
        users.users[0].loginName = "Ann";
        users.users[0].rights = rights;
        users.users[0].securityLevel = SecurityLevel::SECURITY_ALL_PROJECTS;
    });
    SetLoginSession({.loggedIn = true, .loginName = "Ann"});
}
