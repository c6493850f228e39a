#include "engine/settings/users/admin/user_edits.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "engine/settings/users/admin/user_file_change.h"

#include <algorithm>

namespace {

using enum UserFlag;

constexpr char AddedFormat[] = "(Users) User/group <%s> added";
constexpr char RemovedFormat[] = "(Users) User/group <%s> removed";

const QString& NameOf(const UserInfo& user)
{
    return user.loginName;
}

const QString& NameOf(const LDAPGroupInfo& group)
{
    return group.name;
}

template <class Record>
const Record* FindNamesake(const std::vector<Record>& records, const Record& record)
{
    const auto found =
        std::ranges::find_if(records, [&](const Record& other) { return NameOf(other) == NameOf(record); });
    return found == records.end() ? nullptr : &*found;
}

QString ExpiryText(const UserInfo& user)
{
    return user.accountExpires ? Format("%d %s", user.accountExpiryDays, "days") : "Never";
}

const char* LevelText(SecurityLevel level)
{
    if (level == SecurityLevel::SECURITY_OWN_PROJECTS)
        return "Own projects";
    return level == SecurityLevel::SECURITY_GROUP_PROJECTS ? "Projects of same group" : "All projects";
}

template <class Record>
void DescribeAccess(const Record& now, const Record& old, QStringList& lines)
{
    if (now.securityLevel != old.securityLevel) {
        lines += Format("Security level of user <%s> changed: %s (%s)", NameOf(now), LevelText(now.securityLevel),
                        LevelText(old.securityLevel));
    }
    const auto describeSurplus = [&](const Record& holder, const Record& other, bool granted) {
        for (const Right right : holder.rights) {
            if (std::ranges::count(other.rights, right) > 0)
                continue;
            const UserRightsNameInfo* entry = FindRightName(right);
            lines += Format("(Users) Access changed for user/group %s: <%s> %d(%d)", NameOf(now),
                            entry ? entry->name : QString(), int{granted}, int{!granted});
        }
    };
    describeSurplus(now, old, true);
    describeSurplus(old, now, false);
}

void DescribeChanges(const LDAPGroupInfo& now, const LDAPGroupInfo& old, QStringList& lines)
{
    DescribeAccess(now, old, lines);
}

void DescribeChanges(const UserInfo& now, const UserInfo& old, QStringList& lines)
{
    const QString& name = now.loginName;
    if (now.userId != old.userId)
        lines += Format("(Users) ID of user <%s> changed: %s (%s)", name, now.userId, old.userId);
    if (now.password != old.password)
        lines += Format("(Users) Password for user<%s> changed.", name);
    if (now.accountExpires != old.accountExpires || now.accountExpiryDays != old.accountExpiryDays)
        lines += Format("(Users) Expiration for user <%s> changed: %s (%s)", name, ExpiryText(now), ExpiryText(old));
    if (now.flags != old.flags) {
        const auto pair = [&](UserFlag flag) {
            return Format("%d(%d)", int{now.flags.Has(flag)}, int{old.flags.Has(flag)});
        };
        lines += Format("Login settings of user <%s> changed: Must change %s, Cannot change %s, Inactive %s", name,
                        pair(USER_MUST_CHANGE_PASSWORD), pair(USER_CANNOT_CHANGE_PASSWORD), pair(USER_DEACTIVATED));
    }
    DescribeAccess(now, old, lines);
}

template <class Record>
QStringList DescribeTable(const std::vector<Record>& now, const std::vector<Record>& old)
{
    QStringList lines;
    for (const Record& record : now) {
        if (const Record* namesake = FindNamesake(old, record))
            DescribeChanges(record, *namesake, lines);
        else
            lines += Format(AddedFormat, NameOf(record));
    }
    for (const Record& record : old) {
        if (!FindNamesake(now, record))
            lines += Format(RemovedFormat, NameOf(record));
    }
    return lines;
}

void AssignPaths(UserEdits& edits, UserGroupNode& group, const QString& parentPath, QStringList& members)
{
    group.path = parentPath + group.name + GroupPathSeparator;
    members += group.members;
    for (const QString& member : group.members) {
        if (UserInfo* user = edits.FindUser(member)) {
            user->groupName = group.name;
            user->groupPath = group.path;
        }
    }
    for (UserGroupNode& subGroup : group.subGroups)
        AssignPaths(edits, subGroup, group.path, members);
}

/// A login may have disabled an expired account since.
void TakeOverDisabledAccounts(UserEdits& edits, const std::vector<UserInfo>& now)
{
    for (UserInfo& user : edits.users) {
        const UserInfo* shown = FindNamesake(edits.shown, user);
        const UserInfo* stored = FindNamesake(now, user);
        if (shown && stored && user.flags == shown->flags)
            user.flags = stored->flags;
    }
}

/// The validity of an account that is switched on again counts from now.
void RestartReactivatedAccounts(std::vector<UserInfo>& users, const std::vector<UserInfo>& old)
{
    for (UserInfo& user : users) {
        const UserInfo* namesake = FindNamesake(old, user);
        if (namesake && namesake->flags.Has(USER_DEACTIVATED) && !user.flags.Has(USER_DEACTIVATED))
            user.activatedTime = GetLocalTimeSeconds();
    }
}

} // namespace

UserEdits UserEdits::FromCurrent()
{
    const auto current = Users();
    UserEdits edits;
    edits.users = edits.shown = current->users;
    edits.ldapGroups = current->ldapGroups;
    edits.groupRoot.name = "Users";
    if (current->userGroupRoot)
        edits.groupRoot = *current->userGroupRoot;
    return edits;
}

UserInfo* UserEdits::FindUser(const QString& loginName)
{
    return const_cast<UserInfo*>(FindByName(users, &UserInfo::loginName, loginName));
}

LDAPGroupInfo* UserEdits::FindLdapGroup(const QString& name)
{
    return const_cast<LDAPGroupInfo*>(FindByName(ldapGroups, &LDAPGroupInfo::name, name));
}

bool UserEdits::IsLoginNameTaken(const QString& name) const
{
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        if (SameName(name, GetAdministratorLoginName(slot)))
            return true;
    }
    return FindByName(users, &UserInfo::loginName, name);
}

void UserEdits::SetGroupTree(UserGroupNode root, const QStringList& ldapGroupNames)
{
    QStringList members;
    AssignPaths(*this, root, {}, members);
    groupRoot = std::move(root);
    std::erase_if(users, [&](const UserInfo& user) { return !members.contains(user.loginName, Qt::CaseInsensitive); });
    std::erase_if(ldapGroups, [&](const LDAPGroupInfo& group) {
        return !ldapGroupNames.contains(group.name, Qt::CaseInsensitive);
    });
}

QStringList DescribeUserEdits(const UserEdits& edits, const UserFileContent& old)
{
    return DescribeTable(edits.users, old.users) + edits.changeLog + DescribeTable(edits.ldapGroups, old.ldapGroups);
}

std::optional<QString> CommitUserEdits(UserEdits edits)
{
    const auto old = Users();
    TakeOverDisabledAccounts(edits, old->users);
    RestartReactivatedAccounts(edits.users, old->users);
    const std::optional<QString> failure = StoreUsers([&](UserAdministration& users) {
        users.users = edits.users;
        users.ldapGroups = edits.ldapGroups;
        users.userGroupRoot = edits.groupRoot;
        users.userHistory.insert(users.userHistory.end(), edits.userHistory.begin(), edits.userHistory.end());
    });
    if (failure)
        return failure;
    ResyncLoggedInUser(edits.ownNewName);
    for (const QString& line : DescribeUserEdits(edits, *old))
        AuditAdministration(line);
    return std::nullopt;
}
