#pragma once

#include "engine/settings/users/user_records.h"

// What the export and the printout of users and their rights say. Never a password. Any thread.

enum class RightsScope {
    UsersOnly,
    Settings, ///< the names and the settings
    All,      ///< the rights too
};

struct RightsSelection {
    bool IsEmpty() const { return users.empty() && ldapGroups.empty(); }

    std::vector<UserInfo> users;
    std::vector<LDAPGroupInfo> ldapGroups;
};

/// A user or a directory group, as far as the scope goes.
struct RightsReportEntry {
    struct Setting {
        QString label;
        QString value;
    };

    QString name;
    std::vector<Setting> settings;
    std::vector<UserRightsNameInfo> rights;
};

RightsReportEntry MakeReportEntry(const UserInfo& user, RightsScope scope);
RightsReportEntry MakeReportEntry(const LDAPGroupInfo& group, RightsScope scope);

/// The text of the export file: fields separated by ';', without quoting.
QString FormatRightsExport(const RightsSelection& selection, RightsScope scope);
