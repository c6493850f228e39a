#pragma once

#include "common/flags.h"
#include "common/time/time_value.h"
#include "engine/settings/users/rights.h"

#include <QString>
#include <QStringList>
#include <QUuid>

#include <array>
#include <cstdint>
#include <vector>

inline constexpr int MaxUserIdLength = 20;

// The plain records of the user administration. Login names, user IDs and group names compare without regard to case.
// Every login password is held in its stored form: make and test it with engine/settings/users/passwords.h.

enum class UserFlag : std::uint32_t {
    USER_MUST_CHANGE_PASSWORD = 0x1,
    USER_CANNOT_CHANGE_PASSWORD = 0x2,
    USER_DEACTIVATED = 0x4,
};

/// Whose projects a user may handle.
enum class SecurityLevel : int {
    SECURITY_OWN_PROJECTS = 0,
    SECURITY_GROUP_PROJECTS = 1,
    SECURITY_ALL_PROJECTS = 2,
};

/// Restricts what the batch database shows to a user.
struct BatchDisplayFilter {
    QString filterFolder;
    QString filterBatchName;
    QString filterBatch;
    QString filterBatchInfo;

    bool operator==(const BatchDisplayFilter&) const = default;
};

inline bool SameName(QStringView first, QStringView second)
{
    return first.compare(second, Qt::CaseInsensitive) == 0;
}

/// The record whose name field is `name`; null when there is none.
template <class Record>
const Record* FindByName(const std::vector<Record>& records, QString Record::*field, const QString& name)
{
    for (const Record& record : records) {
        if (SameName(record.*field, name))
            return &record;
    }
    return nullptr;
}

/// Follows every name in the path of a user group.
inline constexpr QChar GroupPathSeparator = u'\x01';

struct UserInfo {
    QString groupName;
    QString groupPath;
    QString loginName;
    QString userId;
    QString password;
    QString comment;
    Flags<UserFlag> flags;
    TimeValue activatedTime = 0; ///< the account's validity counts from here
    TimeValue passwordChangedTime = 0;
    SecurityLevel securityLevel = SecurityLevel::SECURITY_OWN_PROJECTS;
    bool accountExpires = false;
    int accountExpiryDays = 5;
    std::vector<Right> rights;
    BatchDisplayFilter filter;

    bool operator==(const UserInfo&) const = default;
};

/// A combination that was once in use.
struct UserHistoryInfo {
    QString loginName;
    QString userId;
    QString password; ///< from HashHistoryPassword

    bool operator==(const UserHistoryInfo&) const = default;
};

/// A person whose groups the directory server has told in this run.
struct LDAPUserInfo {
    QString loginName;
    QStringList groupNames;
};

/// A directory group whose members receive rights.
struct LDAPGroupInfo {
    QString name;
    SecurityLevel securityLevel = SecurityLevel::SECURITY_OWN_PROJECTS;
    std::vector<Right> rights;
    BatchDisplayFilter filter;

    bool operator==(const LDAPGroupInfo&) const = default;
};

struct UserGroupNode {
    static constexpr int MaxNameLength = 259;

    QString name;
    QString path; ///< the parent's path, the name and GroupPathSeparator
    std::vector<UserGroupNode> subGroups;
    QStringList members; ///< login names

    bool operator==(const UserGroupNode&) const = default;
};

enum class LoginOption : std::uint32_t {
    LOGIN_PWD_UPPER_LOWER = 0x1,
    LOGIN_PWD_LETTERS_DIGITS = 0x2,
    LOGIN_HIDE_USER_NAMES = 0x4,
    LOGIN_CHECK_SAME_ADMINISTRATION = 0x8, ///< client and server must have the same administrationGuid
    LOGIN_LDAP = 0x10,                     ///< the directory server verifies passwords
    LOGIN_WINDOWS_USER = 0x20,             ///< the login dialog proposes the process's account name
    LOGIN_LDAP_SSL = 0x40,
    LOGIN_LDAP_TLS = 0x80,
    LOGIN_SINGLE_SIGN_ON = 0x100,
    LOGIN_HIDE_USER_ID = 0x200,
};

inline constexpr int AdministratorSlotCount = 3;

/// An administrator holds every right. The first slot's password switches the user administration on.
struct AdministratorSlot {
    QString password;
    QString userId;
    QString ldapLogin; ///< the directory account that logs in as this administrator

    bool operator==(const AdministratorSlot&) const = default;
};

struct UserAdminSettings {
    static constexpr int MinAutoLogoutSeconds = 10;

    int minPasswordLength = 0;
    bool passwordRenewal = true;
    int passwordRenewalDays = 30;
    bool autoLogout = true;
    int autoLogoutSeconds = 60;
    bool adminLogToFile = false;
    bool adminLogToEmail = false;
    int keptFlag = 0; ///< only carried through the file
    bool disableUserOnFailedLogins = false;
    Flags<LoginOption> loginOptions;
    QString adminEmailAddress;
    std::array<AdministratorSlot, AdministratorSlotCount> administrators;
    QStringList inadmissiblePasswords;
    QUuid administrationGuid; ///< null until the user file is first written

    QString ldapServer;
    int ldapPort = 0;
    bool ldapUseSpecialAccount = false;
    QString ldapAccountLogin;
    QString ldapAccountPassword; ///< readable, since the server needs it
    QString ldapBaseDn;
    QString ldapDomain;

    bool operator==(const UserAdminSettings&) const = default;
};

/// A group's path for people to read: the names joined by backslashes.
QString GroupPathToText(const QString& path);

/// False for a name that the user file could not hold, such as the line that ends a group.
bool IsStorableGroupName(const QString& name);

/// "Administrator", "Administrator2" or "Administrator3" for the slots 0 to 2, in every language.
QString GetAdministratorLoginName(int slot);
