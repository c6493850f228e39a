#pragma once

#include "engine/hooks/settings_dialogs.h"
#include "engine/project/model/settings/project_settings.h"
#include "toolkit/dialogs/x_property_sheet.h"

/// The long-term trend, and the cloud and database that receive the project's data.
class ProjectExtrasDialog : public XPropertyPage {
public:
    enum : int {
        IdLongTerm = 101,
        IdScanDivisor,
        IdCloud,
        IdDatabase,
        IdTableName
    };

    ProjectExtrasDialog(ProjectSettings& settings, bool readOnly, bool longTermLocked);
};

/// The users and groups that own the project beside its creator.
class DialogProjectOwners : public XPropertyPage {
public:
    static constexpr int IdList = 111;

    DialogProjectOwners(std::vector<UserFriendInfo>& owners, bool readOnly);
};

/// It edits a copy of the settings, from which the caller takes after OK.
class ProjectExtrasSheet : public XPropertySheet {
public:
    ProjectExtrasSheet(const SettingsAccess& access, SaveMode saveMode, std::optional<ConfigColumn> initialColumn);

    ProjectSettings settings;
};
