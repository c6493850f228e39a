#pragma once

#include "engine/settings/users/user_records.h"

#include <functional>
#include <memory>
#include <optional>

/// What the user file holds.
struct UserFileContent {
    UserAdminSettings settings;
    std::vector<UserInfo> users;
    std::optional<UserGroupNode> userGroupRoot; ///< only users who are members of a group are written
    std::vector<LDAPGroupInfo> ldapGroups;

    bool operator==(const UserFileContent&) const = default;
};

/// Who works at this desktop. The login procedure sets it; it can save and restore it as a whole.
struct LoginSession {
    bool loggedIn = false;
    std::optional<int> administratorSlot = {}; ///< 0 to 2
    /// Of a table user or a directory user. A name and not an index, since the table is re-read at any time.
    QString loginName = {};
    bool directoryUser = false; ///< a member of a directory group who has no user record
    bool directoryMode = false; ///< the last login was decided by the directory: administrators go by their ldapLogin
    QString lastUserName = {};  ///< of the latest login; kept after the logout
    QString lastUserId = {};
};

/// The users, their rights and the login, consistent with each other.
struct UserAdministration : UserFileContent {
    std::vector<UserHistoryInfo> userHistory;
    std::vector<LDAPUserInfo> ldapUsers;
    std::vector<Right> deniedRights; ///< held by nobody, not even an administrator
    bool hasUserFilters = false;     ///< some user or directory group read in this run had a display filter
    LoginSession session;

    bool IsActive() const { return !settings.administrators.front().password.isEmpty(); }
    bool IsAdministratorLoggedIn() const { return session.loggedIn && session.administratorSlot; }

    /// Null when there is none.
    const UserInfo* UserNamed(const QString& loginName) const;
    const UserInfo* LoggedInUser() const;
    const LDAPUserInfo* DirectoryUserNamed(const QString& loginName) const;

    // As GetCurrentUserName, GetUserId and IsAdministrator, but of this snapshot.
    QString CurrentUserName() const;
    QString UserIdOf(const QString& name) const;
    bool IsAdministratorName(const QString& name) const;

    /// The path of every group, each once, parents first.
    QStringList UserGroupPaths() const;
};

/// An immutable snapshot; hold the pointer for as long as you use its parts. Any thread.
std::shared_ptr<const UserAdministration> Users();

/// Publishes a changed copy; it does not write the user file. Any thread, but not from inside another change.
void ChangeUsers(const std::function<void(UserAdministration&)>& change);

/// Replaces the session and forgets the project decisions that were cached for the previous one.
void SetLoginSession(const LoginSession& session);

// Queries on the current snapshot. Any thread.

/// While it is off, every right is granted.
bool IsUserAdministrationActive();
/// The administration is off, or an administrator is logged in.
bool HasFullAccess();
/// The administration is on and nobody is logged in.
bool IsLoginRequired();

/// Empty when nobody is logged in.
QString GetCurrentUserName();
/// An empty name means the logged-in user. The result is empty for an unknown one.
QString GetUserId(const QString& name = {});
/// An empty name means the logged-in user. The service's name counts only for the service's own session.
bool IsAdministrator(const QString& name = {});

struct LoginInfo {
    QString name;
    QString userId;

    bool operator==(const LoginInfo&) const = default;
};
/// The logged-in user, or the last one when nobody is logged in.
LoginInfo GetLoginInfo();

/// The name under which the service works.
QString GetServiceUserName();

/// The index in the user table, or -1.
int FindUser(const QString& name);
/// The path of the user's group, as owner lists name it; empty for an unknown user.
QString GetUserGroupName(const QString& name);
/// The last name of that path.
QString GetUserFullName(const QString& name);
/// Empty for a person whom the directory has not told about.
std::optional<QStringList> GetLDAPUserGroups(const QString& name);

/// After the user table changed: asks for the logout when the logged-in user is gone. `newName` is his name now, if
/// he was renamed.
void ResyncLoggedInUser(const QString& newName = {});

/// The login procedure, as far as the user administration calls it.
class LoginControl {
public:
    virtual ~LoginControl() = default;

    /// Any thread, and possibly several times; the logout follows on the GUI thread.
    virtual void RequestLogout() {}

    // For the application. GUI thread.
    /// False when the user has cancelled, which ends the program. Unconnected, nobody gets logged in.
    virtual bool LoginAtStart(bool /*mayCancel*/) { return true; }
    /// A key, a click or a movement of the mouse.
    virtual void NoteUserActivity() {}
    /// For every main tick.
    virtual void CheckAutomaticLogout() {}
    /// Holds the automatic logout back while changed directory or central-server settings are not yet in force.
    virtual void SetLoginSettingsPending(bool) {}
};
