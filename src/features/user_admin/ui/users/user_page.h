#pragma once

#include "features/user_admin/ui/users/user_function_tree.h"
#include "features/user_admin/ui/users/user_tree.h"
#include "toolkit/dialogs/x_property_sheet.h"

/// "Users": the users and groups beside the rights of the selected one. To change anything it keeps the user file
/// locked, from entering until it is left, which writes the file. GUI thread only.
class ConfigUserPage : public XPropertyPage {
public:
    enum Id {
        IdUserTree = 10,
        IdRightsTree = 11,
        IdExportRights = 3196,
        IdSettings = 3254,
        IdPrintRights = 4041,
    };

    ConfigUserPage();
    ~ConfigUserPage() override;

protected:
    bool OnQueryActive() override;
    void OnSetActive() override;
    bool OnKillActive() override;
    void OnCancel() override;

private:
    void EndEditing();
    void ShowSelectionRights();
    void StoreRightChecks();
    RightsSelection CollectPrintSelection();

    UserViewMode m_viewMode = UserViewMode::DisplayOnly;
    Field<UserTree> m_userTree;
    Field<UserFunctionTree> m_rightsTree;
    Field<XButton> m_settings;
};
