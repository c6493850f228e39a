#include "engine/settings/users/user_access.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/prompts.h"
#include "common/system/program_state.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/project.h"
#include "engine/settings/texts.h"
#include "engine/settings/users/directory_groups.h"
#include "engine/settings/users/users.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace {

constexpr int ServiceRightsTraceCategory = 888;
constexpr int ProjectFileHeadSize = 100'000;

/// Somebody who is no administrator. The pointers lead into one snapshot of the users.
struct Person {
    QString name;
    QString userId;
    const UserInfo* record = nullptr;
    const LDAPUserInfo* directoryEntry = nullptr;
};

thread_local const LDAPUserInfo* statedUser = nullptr;

Person PersonNamed(const UserAdministration& users, const QString& name, const QString& userId)
{
    const bool isStated = statedUser && !name.isEmpty() && statedUser->loginName == name;
    return {name, userId, users.UserNamed(name), isStated ? statedUser : users.DirectoryUserNamed(name)};
}

Person PersonNamed(const UserAdministration& users, const QString& name)
{
    return PersonNamed(users, name, users.UserIdOf(name));
}

bool Contains(const std::vector<Right>& rights, Right right)
{
    return right == Right::Any ? !rights.empty() : std::ranges::find(rights, right) != rights.end();
}

bool IsMember(const Person& person, const QString& directoryGroup)
{
    return person.directoryEntry && person.directoryEntry->groupNames.contains(directoryGroup, Qt::CaseInsensitive);
}

bool HoldsThroughDirectory(const UserAdministration& users, const Person& person, Right right)
{
    return std::ranges::any_of(users.ldapGroups, [&](const LDAPGroupInfo& group) {
        return IsMember(person, group.name) && Contains(group.rights, right);
    });
}

bool HoldsHimself(const Person& person, Right right)
{
    return person.record && Contains(person.record->rights, right);
}

SecurityLevel LevelOf(const UserAdministration& users, const Person& person)
{
    SecurityLevel level = person.record ? person.record->securityLevel : SecurityLevel::SECURITY_OWN_PROJECTS;
    for (const LDAPGroupInfo& group : users.ldapGroups) {
        if (IsMember(person, group.name))
            level = std::max(level, group.securityLevel);
    }
    return level;
}

/// A path that was made in this run lacks the last separator. People without a group share none.
bool IsInGroup(const Person& person, const QString& path)
{
    return person.record && !path.isEmpty() &&
           SameName(GroupPathToText(person.record->groupPath), GroupPathToText(path));
}

bool IsColleague(const UserAdministration& users, const Person& person, const QString& otherName)
{
    const UserInfo* other = users.UserNamed(otherName);
    return other && IsInGroup(person, other->groupPath);
}

bool MayHandle(const UserAdministration& users, const Person& person, const ProjectOwners& owners)
{
    if (owners.creatorName.isEmpty() ||
        (SameName(owners.creatorName, person.name) && SameName(owners.creatorId, person.userId)))
        return true;
    const SecurityLevel level = LevelOf(users, person);
    if (level == SecurityLevel::SECURITY_ALL_PROJECTS)
        return true;

    const auto admitsAsColleague = [&](const QString& name) {
        return level == SecurityLevel::SECURITY_GROUP_PROJECTS && IsColleague(users, person, name);
    };
    const auto admits = [&](const UserFriendInfo& owner) {
        if (owner.kind != OwnerKind::User) {
            const QString lastName = owner.name.section(GroupPathSeparator, -1, -1, QString::SectionSkipEmpty);
            return IsInGroup(person, owner.name) || IsMember(person, lastName);
        }
        const bool idMatches = owner.userId.isEmpty() || SameName(owner.userId, person.userId);
        return (SameName(owner.name, person.name) && idMatches) || admitsAsColleague(owner.name);
    };
    return std::ranges::any_of(owners.additionalOwners, admits) || admitsAsColleague(owners.creatorName);
}

bool IsGranted(const UserAdministration& users, const Person& person, Right right, const CProject* project,
               bool withDirectoryGroups = true)
{
    const auto mayHandle = [&](const QString& userId) {
        return !project ||
               MayHandle(users, {person.name, userId, person.record, person.directoryEntry}, project->settings.owners);
    };
    // A directory login has no user ID.
    return (withDirectoryGroups && HoldsThroughDirectory(users, person, right) && mayHandle({})) ||
           (HoldsHimself(person, right) && mayHandle(person.userId));
}

/// Servers keep their logins for long, and the account may have been deactivated since.
bool IsGrantedToOther(const UserAdministration& users, Person person, Right right, const CProject* project)
{
    if (person.record && person.record->flags.Has(UserFlag::USER_DEACTIVATED))
        person.record = nullptr;
    return IsGranted(users, person, right, project);
}

bool IsDenied(const UserAdministration& users, Right right, DeniedRights denied)
{
    return denied == DeniedRights::Apply && std::ranges::find(users.deniedRights, right) != users.deniedRights.end();
}

/// Nobody is logged in while the program starts its projects.
bool IsDesktopUnrestricted(const UserAdministration& users)
{
    return !users.IsActive() || !users.session.loggedIn || users.IsAdministratorLoggedIn();
}

/// However he has logged in at the client, with the directory or without it.
bool IsAdministratorOfClient(const UserAdministration& users, const QString& name)
{
    const bool byDirectory = users.settings.loginOptions.Has(LoginOption::LOGIN_LDAP);
    for (int slot = 0; slot < AdministratorSlotCount; ++slot) {
        if (name == GetAdministratorLoginName(slot) ||
            (byDirectory && name == users.settings.administrators.at(slot).ldapLogin))
            return true;
    }
    return users.IsAdministratorName(name);
}

/// The administration is off, or the logged-in (or last) user is an administrator.
bool SeesEverything(const UserAdministration& users)
{
    return !users.IsActive() ||
           users.IsAdministratorName(users.session.loggedIn ? QString() : users.session.lastUserName);
}

class ProjectAccessCache {
public:
    /// `decide` may ask a server, so it runs outside the lock. Nothing from it means no, for this time only.
    template <class Decide>
    bool Decision(const QUuid& project, Decide decide)
    {
        std::unique_lock lock(m_mutex);
        if (const auto known = m_decisions.find(project); known != m_decisions.end())
            return known->second;
        const unsigned generation = m_generation;
        lock.unlock();
        const std::optional<bool> decision = decide();
        lock.lock();
        if (decision && generation == m_generation)
            m_decisions[project] = *decision;
        return decision.value_or(false);
    }

    void Clear()
    {
        const std::scoped_lock lock(m_mutex);
        m_decisions.clear();
        ++m_generation;
    }

private:
    std::mutex m_mutex;
    std::map<QUuid, bool> m_decisions;
    unsigned m_generation = 0;
};

ProjectAccessCache& TheProjectAccessCache()
{
    static ProjectAccessCache cache;
    return cache;
}

} // namespace

bool CheckUserRight(Right right, const CProject* project, DeniedRights denied)
{
    const auto users = Users();
    if (IsDenied(*users, right, denied))
        return false;
    if (IsServiceMode() && users->session.loggedIn && IsTraceCategoryOn(ServiceRightsTraceCategory)) {
        const QString title = project ? GetFileBaseName(project->files.path.Get()) : QString();
        TraceCategory(ServiceRightsTraceCategory, Format("%d,%s", right, title), "LTA");
    }
    if (IsDesktopUnrestricted(*users))
        return true;
    const Person person = PersonNamed(*users, users->session.loginName);
    if (!person.record)
        ResyncLoggedInUser();
    return IsGranted(*users, person, right, project, users->session.directoryUser);
}

bool CheckUserRight(Right right, const CProject* project, const QString& userName, DeniedRights denied)
{
    const auto users = Users();
    if (IsDenied(*users, right, denied))
        return false;
    if (!users->IsActive())
        return true;
    return !userName.isEmpty() && (users->IsAdministratorName(userName) ||
                                   IsGrantedToOther(*users, PersonNamed(*users, userName), right, project));
}

bool CheckUserRight(Right right, const CProject* project, UserCode user, DeniedRights denied)
{
    const auto users = Users();
    if (IsDenied(*users, right, denied))
        return false;
    if (!users->IsActive() || user.IsAdministrator())
        return true;
    if (user.Raw() < 0 || user.Index() >= std::ssize(users->users))
        return false;
    const UserInfo& record = users->users[user.Index()];
    return IsGrantedToOther(*users,
                            {record.loginName, record.userId, &record, users->DirectoryUserNamed(record.loginName)},
                            right, project);
}

bool CheckClientUserRight(Right right, const CProject* project, const QString& userName)
{
    const auto users = Users();
    if (!users->IsActive() || userName.isEmpty() || userName == GetServiceUserName() ||
        IsAdministratorOfClient(*users, userName))
        return true;
    const Flags<LoginOption> options = users->settings.loginOptions;
    const Person person = PersonNamed(*users, userName);
    // Clients do not always state the directory groups, from which he may have the right.
    if (!person.directoryEntry && options.Has(LoginOption::LOGIN_LDAP) && !users->ldapGroups.empty())
        return true;
    if (!person.directoryEntry && !person.record)
        return !options.Has(LoginOption::LOGIN_CHECK_SAME_ADMINISTRATION);
    return CheckUserRight(right, project, userName);
}

bool HasAnyRightOfSet(std::uint32_t alarmGroupBits)
{
    const auto users = Users();
    if (SeesEverything(*users))
        return true;
    const LoginSession& session = users->session;
    const Person person = PersonNamed(*users, session.loggedIn ? session.loginName : session.lastUserName);
    for (int group = 0; group < AlarmGroupRightCount; ++group) {
        if ((alarmGroupBits >> group & 1) != 0 && IsGranted(*users, person, AlarmGroupRight(group), nullptr))
            return true;
    }
    return false;
}

SecurityLevel GetProjectAccessLevel(const QString& name)
{
    const auto users = Users();
    return LevelOf(*users, PersonNamed(*users, name));
}

bool CheckProjectAccess(const ProjectOwners& owners)
{
    const auto users = Users();
    return IsDesktopUnrestricted(*users) ||
           MayHandle(*users, PersonNamed(*users, users->session.loginName, users->UserIdOf({})), owners);
}

bool CheckProjectAccess(const ProjectOwners& owners, const QString& userName, const QString& userId)
{
    const auto users = Users();
    return !users->IsActive() || (!userName.isEmpty() && users->IsAdministratorName(userName)) ||
           MayHandle(*users, PersonNamed(*users, userName, userId), owners);
}

bool CheckProjectFileAccess(const QString& path, AccessRefusal refusal)
{
    if (IsDesktopUnrestricted(*Users()) || !FileExists(path))
        return true;
    File file = OpenFileShared(path, OpenMode::Read);
    QByteArray head(ProjectFileHeadSize, '\0');
    const std::int64_t size = file ? file.Read(head.data(), head.size()) : -1;
    if (size < 0)
        return false;

    ProjectOwners owners;
    ReadProjectUsers(head.first(size).toUpper(), owners);
    if (CheckProjectAccess(owners))
        return true;
    if (refusal == AccessRefusal::Report)
        ShowMessage(Format("%s:\n%s", text::NoProjectAccess, path));
    return false;
}

bool CheckProjectAccessCached(const CProject& project)
{
    return SeesEverything(*Users()) || TheProjectAccessCache().Decision(project.settings.guid, [&] {
        return CheckProjectAccess(project.settings.owners);
    });
}

bool CheckProjectAccessCached(int connection, const QUuid& projectGuid)
{
    return SeesEverything(*Users()) || TheProjectAccessCache().Decision(projectGuid, [&] {
        const LoginInfo login = GetLoginInfo();
        return Connected<RemoteClient>().CheckRemoteProjectAccess(connection, projectGuid, login.name, login.userId);
    });
}

void ClearProjectAccessCache()
{
    TheProjectAccessCache().Clear();
}

StatedDirectoryGroups::StatedDirectoryGroups(const LDAPUserInfo& user)
{
    statedUser = &user;
}

StatedDirectoryGroups::~StatedDirectoryGroups()
{
    statedUser = nullptr;
}
