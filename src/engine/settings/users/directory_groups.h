#pragma once

#include <QString>

struct LDAPUserInfo;

/// Whether the user file gives rights to a directory group of this name, in whatever case. Any thread.
bool IsKnownLDAPGroup(const QString& name);

/// While it lives, this thread's checks of rights take that user to be in those groups, and nobody else's do. For what
/// a remote client says of its user.
class StatedDirectoryGroups {
public:
    explicit StatedDirectoryGroups(const LDAPUserInfo& user);
    ~StatedDirectoryGroups();
    StatedDirectoryGroups(const StatedDirectoryGroups&) = delete;
    StatedDirectoryGroups& operator=(const StatedDirectoryGroups&) = delete;
};
