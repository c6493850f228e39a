#pragma once

#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/users.h"
#include "support/test_folder.h"

#include <stdexcept>

/// A user whose account and password are new.
inline UserInfo MakeTestUser(const QString& name, const QString& userId, const QString& password,
                             std::vector<Right> rights = {})
{
    UserInfo user;
    user.loginName = name;
    user.userId = userId;
    user.password = password;
    user.activatedTime = user.passwordChangedTime = GetLocalTimeSeconds();
    user.rights = std::move(rights);
    return user;
}

/// Switches the user administration on, without automatic logout, and writes the user file to the working folder (the
/// test's, unless one is set). "Administrator" has the ID "A1" and the password "Boss1".
inline void WriteTestUsers(const std::vector<UserInfo>& users,
                           const std::function<void(UserAdministration&)>& adjust = {})
{
    if (ProgramFolders folders = GetProgramFolders(); !folders.work.startsWith(TestFolder())) {
        folders.work = TestFolder();
        SetProgramFolders(folders);
    }
    ChangeUsers([&](UserAdministration& all) {
        all.settings.administrators[0] = {"Boss1", "A1", {}};
        all.settings.autoLogout = false;
        all.users = users;
        all.userGroupRoot = UserGroupNode{"Users", "Users\x01", {}, {}};
        for (const UserInfo& user : users)
            all.userGroupRoot->members += user.loginName;
        if (adjust)
            adjust(all);
    });
    if (!WriteUserFile() || ReadUserFile() != UserFileResult::Read)
        throw std::runtime_error("the user file was not written");
}
