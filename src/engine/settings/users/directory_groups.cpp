#include "engine/settings/users/directory_groups.h"

#include "engine/settings/users/users.h"

#include <algorithm>

bool IsKnownLDAPGroup(const QString& name)
{
    const auto users = Users();
    return std::ranges::any_of(users->ldapGroups, [&](const LDAPGroupInfo& group) {
        return group.name.compare(name, Qt::CaseInsensitive) == 0;
    });
}
