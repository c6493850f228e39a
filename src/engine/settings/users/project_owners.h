#pragma once

#include <QByteArrayView>
#include <QString>

#include <vector>

enum class OwnerKind : int {
    User = 0,
    Group = 1,
};

/// A further user or group that may handle a project.
struct UserFriendInfo {
    OwnerKind kind = OwnerKind::User;
    QString name = {};   ///< a login name, or the path of a group
    QString userId = {}; ///< empty for groups, and for users that match by name alone

    bool operator==(const UserFriendInfo&) const = default;
};

/// Who a project belongs to. A project without a creator is open to everybody.
struct ProjectOwners {
    QString creatorName = {};
    QString creatorId = {};
    std::vector<UserFriendInfo> additionalOwners = {};

    bool operator==(const ProjectOwners&) const = default;
};

/// Reads the user block out of a project file's text. Where the user administration is on, owners that are no users any
/// more are dropped. False, with `owners` unchanged, when the text has no such block. Any thread.
bool ReadProjectUsers(QByteArrayView projectFileText, ProjectOwners& owners);
