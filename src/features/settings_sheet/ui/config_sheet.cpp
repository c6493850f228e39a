#include "features/settings_sheet/ui/config_sheet.h"

#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/paths.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "features/settings_sheet/paint/report_printout.h"
#include "features/settings_sheet/settings_report.h"
#include "features/settings_sheet/ui/texts.h"
#include "toolkit/printing/print_document.h"
#include "workbench/main/program_dialogs.h"

namespace {

class SettingsSheet : public ProgramSettingsSheet {
public:
    SettingsSheetResult Run() override
    {
        // A copy left by an earlier opening must not stand in.
        const QString backup = JoinPath(GetProgramFolders().work, "dlls.bak");
        const bool hasBackup = WriteFileWithCrc(backup, FormatDllSection(Settings()->dllSlots), true);

        ConfigSheet sheet(nullptr, m_lastActivePage);
        const bool apply = sheet.DoModal() == IdOk || sheet.outcome.applyOnClose;
        m_lastActivePage = sheet.GetActiveIndex();
        ChangeLastSettings([this](LastSettingsInfo& last) { last.lastSettingsPage = m_lastActivePage; });
        if (!apply) {
            if (hasBackup)
                LoadDllSection(backup);
            return sheet.PutBack() ? SettingsSheetResult::Cancelled : SettingsSheetResult::Changed;
        }
        return sheet.outcome.administrationChanged ? SettingsSheetResult::AdministrationChanged
                                                   : SettingsSheetResult::Changed;
    }

private:
    int m_lastActivePage = 0;
    Connection<ProgramSettingsSheet> m_connection{*this};
};

} // namespace

ConfigSheet::ConfigSheet(QWidget* parent, int firstPage)
    : XPropertySheet(text::SettingsSheetTitle, parent, firstPage), m_settings(Settings()),
      m_folders(GetProgramFolders()), m_language(LastSettings()->language)
{
    AddConfigPages(*this);
    const bool mayRead = !BuildSettingsReport().isEmpty();
    AddButton(IdExport, text::SettingsExport, [this] { OnExport(); }).SetEnabled(mayRead);
    AddButton(IdPrint, text::SettingsPrint, [this] { OnPrint(); }).SetEnabled(mayRead);
}

bool ConfigSheet::PutBack()
{
    if (!CancelButton()->isEnabled())
        return false;
    const auto cancelled = Settings();
    const ProgramFolders cancelledFolders = GetProgramFolders();
    ChangeSettings([this](BaseConfigInfo& settings) { settings = *m_settings; });
    SetProgramFolders(m_folders);
    ChangeLastSettings([this](LastSettingsInfo& last) { last.language = m_language; });
    for (int index = 0; index < GetPageCount(); ++index) {
        if (auto* page = dynamic_cast<ConfigPage*>(&GetPage(index)); page && page->WasShown())
            page->FollowCancel(*cancelled, cancelledFolders);
    }
    return true;
}

int ConfigSheet::FindPage(const QString& title) const
{
    for (int index = 0; index < GetPageCount(); ++index) {
        if (GetPage(index).windowTitle() == title)
            return index;
    }
    return -1;
}

void ConfigSheet::OnPrint()
{
    if (GetPageCount() == 0 || !CommitActivePage())
        return;
    // The page stays, and has to show what its commit has corrected.
    GetPage(GetActiveIndex()).LoadFields();
    ReportPrintout report(BuildSettingsReport());
    if (PageLayoutPtr layout; GetLayoutSelection(layout, {}))
        PrintDocument({.name = StampedDocumentName("ZELK settings"), .layout = layout.get()}, report,
                      MakePrintScope(nullptr));
}

void ConfigSheet::OnExport()
{
    const QString path = SelectFile(GetProgramFolders().exports, text::SettingsReportFilter, "txt", FileUse::Save,
                                    ExpandTimePlaceholders(GetLocalTimeSeconds(), "ZELK-Settings_$Y$M$D-$H$I$S"));
    if (!path.isEmpty() && !WriteSettingsReport(path))
        ShowMessage(text::OperationFailed);
}

std::shared_ptr<void> RegisterConfigSheet()
{
    return std::make_shared<SettingsSheet>();
}
