#include "config/ui/sheet/config_sheet.h"

#include "config/program/settings.h"
#include "config/ui/sheet/pages/pages.h"
#include "config/ui/users/admin_page.h"
#include "config/ui/users/password_page.h"
#include "config/ui/users/user_page.h"
#include "config/users/user_access.h"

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
