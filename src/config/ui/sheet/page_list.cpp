#include "config/ui/sheet/config_sheet.h"

#include "config/ui/users/admin_page.h"
#include "config/ui/users/password_page.h"
#include "config/ui/users/user_page.h"
#include "config/users/user_access.h"

namespace {

template <class Page>
[[maybe_unused]] void AddPage(ConfigSheet& sheet, bool shown)
{
    if (shown)
        sheet.MakePage<Page>(sheet.outcome);
}

} // namespace

void AddConfigPages([[maybe_unused]] ConfigSheet& sheet)
{
    AddPage<ConfigPasswordPage>(sheet, CheckUserRight(Right::PasswordSettings));

    // General, Graphic, Projects

    AddPage<ConfigAdminPage>(sheet, CheckUserRight(Right::AdminSettings));
    if (IsUserAdministrationActive())
        sheet.MakePage<ConfigUserPage>();

    // Directories and all after it
}
