#include "config/ui/sheet/config_sheet.h"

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
    // Passwords

    // General, Graphic, Projects

    // Admin, Users

    // Directories and all after it
}
