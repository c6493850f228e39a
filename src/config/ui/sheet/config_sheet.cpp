#include "config/ui/sheet/config_sheet.h"

#include "common/connector.h"
#include "config/startup/last_settings.h"
#include "ui/main/program_dialogs.h"

namespace {

class SettingsSheet : public ProgramSettingsSheet {
public:
    SettingsSheetResult Run() override
    {
        ConfigSheet sheet;
        const bool apply = sheet.DoModal() == IdOk || sheet.outcome.applyOnClose;
        ChangeLastSettings([&](LastSettingsInfo& last) { last.lastSettingsPage = sheet.GetActiveIndex(); });
        if (!apply)
            return SettingsSheetResult::Cancelled;
        return sheet.outcome.administrationChanged ? SettingsSheetResult::AdministrationChanged
                                                   : SettingsSheetResult::Changed;
    }

private:
    Connection<ProgramSettingsSheet> m_connection{*this};
};

} // namespace

ConfigSheet::ConfigSheet(QWidget* parent) : XPropertySheet("ZELK Settings", parent, LastSettings()->lastSettingsPage)
{
    AddConfigPages(*this);
}

int ConfigSheet::FindPage(const QString& title) const
{
    for (int index = 0; index < GetPageCount(); ++index) {
        if (GetPage(index).windowTitle() == title)
            return index;
    }
    return -1;
}

std::shared_ptr<void> RegisterConfigSheet()
{
    return std::make_shared<SettingsSheet>();
}
