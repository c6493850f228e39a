#include "features/settings_sheet/ui/config_sheet.h"

#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "features/settings_sheet/ui/pages/pages.h"
#include "features/user_admin/ui/users/admin_page.h"
#include "features/user_admin/ui/users/password_page.h"
#include "features/user_admin/ui/users/user_page.h"

void AddConfigPages(ConfigSheet& sheet)
{
    if (CheckUserRight(Right::PasswordSettings))
        sheet.MakePage<ConfigPasswordPage>(sheet.outcome);
    if (CheckUserRight(Right::GeneralSettings))
        AddGeneralPage(sheet);
    if (CheckUserRight(Right::GraphicSettings))
        AddGraphicPage(sheet);
    if (CheckUserRight(Right::ProjectSettings))
        AddProjectPage(sheet);
    if (CheckUserRight(Right::AdminSettings))
        sheet.MakePage<ConfigAdminPage>(sheet.outcome);
    if (IsUserAdministrationActive())
        sheet.MakePage<ConfigUserPage>();
    if (CheckUserRight(Right::DirectorySettings))
        AddDirectoriesPage(sheet);
    if (CheckUserRight(Right::MessageSettings))
        AddMessagePage(sheet);
    if (!IsDataAcquisitionServer() && CheckUserRight(Right::NetworkSettings))
        AddNetworkPage(sheet);
    if (CheckUserRight(Right::ZServSettings))
        AddZServPage(sheet);
    if (CheckUserRight(Right::SmsEmailSettings))
        AddSmsPage(sheet);
    if (Settings()->batch.managerMenu && CheckUserRight(Right::BatchSettings))
        AddBatchPage(sheet);
    if (CheckUserRight(Right::DllSettings))
        AddDllPage(sheet);
    if (CheckUserRight(Right::EresSettings))
        AddEresPage(sheet);
    if (CheckUserRight(Right::ProcessMonitorSettings))
        AddProcessMonitorPage(sheet);
    if (CheckUserRight(Right::WebServerSettings))
        AddWebPage(sheet);
    if (CheckUserRight(Right::CloudSettings))
        AddCloudPage(sheet);
    if (CheckUserRight(Right::SqlSettings))
        AddSqlPage(sheet);
}
