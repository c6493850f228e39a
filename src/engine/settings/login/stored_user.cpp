#include "engine/settings/login/stored_user.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "engine/audit/audit_trail.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/users.h"

namespace {

void ReplaceUser(const UserInfo& user)
{
    ChangeUsers([&](UserAdministration& users) {
        if (const UserInfo* present = users.UserNamed(user.loginName))
            users.users[present - users.users.data()] = user;
    });
}

} // namespace

UserChange ChangeStoredUser(const QString& name, const std::function<bool(UserInfo&)>& change)
{
    const WaitCursor cursor;
    if (ReadUserFile({.lock = true}) != UserFileResult::Read)
        return UserChange::Failed;
    const auto users = Users();
    const UserInfo* before = users->UserNamed(name);
    UserInfo changed = before ? *before : UserInfo();
    if (!before || !change(changed)) {
        ReleaseUserFileLock();
        return UserChange::NotFound;
    }
    ReplaceUser(changed);
    if (WriteUserFile())
        return UserChange::Written;
    ReplaceUser(*before);
    return UserChange::Failed;
}

bool DisableUser(const QString& name)
{
    if (!Users()->UserNamed(name))
        return false;
    const UserChange change = ChangeStoredUser(name, [](UserInfo& user) {
        user.flags.Set(UserFlag::USER_DEACTIVATED);
        return true;
    });
    if (change == UserChange::Failed)
        WriteLogLine("DisableUser: the user file could not be changed for " + name);
    else if (change == UserChange::Written)
        TheAuditTrail().LogAction(
            AuditAction::SettingsModified, {},
            {.text = Format("(Users) Account of user <%s> deactivated by the program.", name), .user = name});
    return change == UserChange::Written;
}
