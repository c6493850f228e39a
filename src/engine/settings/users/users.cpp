#include "engine/settings/users/users.h"

#include "common/connector.h"
#include "common/system/program_state.h"
#include "engine/settings/published.h"
#include "engine/settings/texts.h"
#include "engine/settings/users/user_access.h"

#include <algorithm>

namespace {

Published<UserAdministration>& PublishedUsers()
{
    static Published<UserAdministration> users;
    return users;
}

void CollectPaths(const UserGroupNode& group, QStringList& paths)
{
    if (!paths.contains(group.path))
        paths += group.path;
    for (const UserGroupNode& subGroup : group.subGroups)
        CollectPaths(subGroup, paths);
}

std::optional<int> SlotOfLoginName(const QString& name)
{
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        if (name == GetAdministratorLoginName(slot))
            return slot;
    }
    return std::nullopt;
}

bool IsLoggedInUserKnown(const UserAdministration& users)
{
    return users.LoggedInUser() || (users.session.directoryUser && users.DirectoryUserNamed(users.session.loginName));
}

} // namespace

QString GroupPathToText(const QString& path)
{
    QString names = path.endsWith(GroupPathSeparator) ? path.chopped(1) : path;
    return names.replace(GroupPathSeparator, '\\');
}

QString GetAdministratorLoginName(int slot)
{
    const QString name = QString::fromUtf8(text::Administrator.wording);
    return slot == 0 ? name : name + QString::number(slot + 1);
}

const UserInfo* UserAdministration::UserNamed(const QString& loginName) const
{
    return FindByName(users, &UserInfo::loginName, loginName);
}

const UserInfo* UserAdministration::LoggedInUser() const
{
    const bool isTableUser = session.loggedIn && !session.administratorSlot && !session.directoryUser;
    return isTableUser ? UserNamed(session.loginName) : nullptr;
}

const LDAPUserInfo* UserAdministration::DirectoryUserNamed(const QString& loginName) const
{
    return FindByName(ldapUsers, &LDAPUserInfo::loginName, loginName);
}

QString UserAdministration::CurrentUserName() const
{
    if (!session.loggedIn)
        return {};
    if (IsServiceMode())
        return GetServiceUserName();
    if (const std::optional<int> slot = session.administratorSlot) {
        const QString& directoryName = settings.administrators.at(*slot).ldapLogin;
        const bool byDirectory = settings.loginOptions.Has(LoginOption::LOGIN_LDAP) && !directoryName.isEmpty();
        return byDirectory ? directoryName : GetAdministratorLoginName(*slot);
    }
    const UserInfo* user = LoggedInUser();
    return user ? user->loginName : session.loginName;
}

QString UserAdministration::UserIdOf(const QString& name) const
{
    if (name.isEmpty() && (!session.loggedIn || IsServiceMode())) // which is not the administrator himself
        return {};
    if (const std::optional<int> slot = name.isEmpty() ? session.administratorSlot : SlotOfLoginName(name))
        return settings.administrators.at(*slot).userId;
    const UserInfo* user = name.isEmpty() ? LoggedInUser() : UserNamed(name);
    return user ? user->userId : QString();
}

bool UserAdministration::IsAdministratorName(const QString& name) const
{
    if (name.isEmpty())
        return IsAdministratorLoggedIn();
    // The directory's name for him also stands for one who has logged in without the directory.
    if (IsAdministratorLoggedIn() && !IsServiceMode() && name == CurrentUserName())
        return true;
    if (session.directoryMode)
        return std::ranges::count(settings.administrators, name, &AdministratorSlot::ldapLogin) > 0;
    return SlotOfLoginName(name).has_value();
}

QStringList UserAdministration::UserGroupPaths() const
{
    QStringList paths;
    if (userGroupRoot)
        CollectPaths(*userGroupRoot, paths);
    return paths;
}

std::shared_ptr<const UserAdministration> Users()
{
    return PublishedUsers().Snapshot();
}

void ChangeUsers(const std::function<void(UserAdministration&)>& change)
{
    PublishedUsers().Change(change);
}

void SetLoginSession(const LoginSession& session)
{
    ChangeUsers([&](UserAdministration& users) { users.session = session; });
    ClearProjectAccessCache();
}

bool IsUserAdministrationActive()
{
    return Users()->IsActive();
}

bool HasFullAccess()
{
    const auto users = Users();
    return !users->IsActive() || users->IsAdministratorLoggedIn();
}

bool IsLoginRequired()
{
    const auto users = Users();
    return users->IsActive() && !users->session.loggedIn;
}

QString GetCurrentUserName()
{
    return Users()->CurrentUserName();
}

QString GetUserId(const QString& name)
{
    return Users()->UserIdOf(name);
}

bool IsAdministrator(const QString& name)
{
    return Users()->IsAdministratorName(name);
}

LoginInfo GetLoginInfo()
{
    const auto users = Users();
    if (users->session.loggedIn)
        return {users->CurrentUserName(), users->UserIdOf({})};
    return {users->session.lastUserName, users->session.lastUserId};
}

QString GetServiceUserName()
{
    return "ZELK-" + LoadResourceText(text::Service);
}

int FindUser(const QString& name)
{
    const auto users = Users();
    const UserInfo* user = users->UserNamed(name);
    return user ? static_cast<int>(user - users->users.data()) : -1;
}

QString GetUserGroupName(const QString& name)
{
    const auto users = Users();
    const UserInfo* user = users->UserNamed(name);
    return user ? user->groupPath : QString();
}

QString GetUserFullName(const QString& name)
{
    const auto users = Users();
    const UserInfo* user = users->UserNamed(name);
    return user ? user->groupName : QString();
}

std::optional<QStringList> GetLDAPUserGroups(const QString& name)
{
    const auto users = Users();
    const LDAPUserInfo* person = users->DirectoryUserNamed(name);
    return person ? std::optional(person->groupNames) : std::nullopt;
}

void ResyncLoggedInUser(const QString& newName)
{
    if (!newName.isEmpty()) {
        ChangeUsers([&](UserAdministration& users) {
            if (users.session.loggedIn && !users.session.administratorSlot)
                users.session.loginName = newName;
        });
    }
    const auto users = Users();
    if (users->session.loggedIn && !users->session.administratorSlot && !IsLoggedInUserKnown(*users))
        Connected<LoginControl>().RequestLogout();
}
