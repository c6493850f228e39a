#pragma once

#include "engine/settings/users/users.h"

/// The copies of the users and groups on which the user page works. GUI thread only.
struct UserEdits {
    /// Of the records in force. Without any group there is an empty root, "Users".
    static UserEdits FromCurrent();

    /// Null when there is none.
    UserInfo* FindUser(const QString& loginName);
    LDAPGroupInfo* FindLdapGroup(const QString& name);

    /// Whether a user or an administrator has this name.
    bool IsLoginNameTaken(const QString& name) const;

    /// Takes the tree over: users get their group's name and path, and records that it does not hold are dropped.
    void SetGroupTree(UserGroupNode root, const QStringList& ldapGroupNames);

    std::vector<UserInfo> users;
    std::vector<UserInfo> shown; ///< the users as they were when editing began
    std::vector<LDAPGroupInfo> ldapGroups;
    UserGroupNode groupRoot;
    std::vector<UserHistoryInfo> userHistory; ///< only the new entries
    QStringList changeLog;                    ///< audit texts of the moves
    QString ownNewName;                       ///< when the logged-in user was renamed
};

/// The audit texts of everything in which the edits differ from the records.
QStringList DescribeUserEdits(const UserEdits& edits, const UserFileContent& old);

/// Puts the edits into force and into the file, which the caller has locked, and audits them. Gives the reason when
/// that fails; nothing has changed then, and the lock is gone.
[[nodiscard]] std::optional<QString> CommitUserEdits(UserEdits edits);
