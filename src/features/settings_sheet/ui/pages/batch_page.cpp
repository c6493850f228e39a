#include "features/batch/texts.h"
#include "features/settings_sheet/ui/pages/pages.h"

#include "common/connector.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/texts.h"
#include "features/settings_sheet/setting_texts.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

enum : int {
    IdLoadSession = 3355,
    IdSession = 3799,
    IdBrowseSession = 3800,
    IdStartSession = 3798,
    IdSessionDatabase = 4267,
    IdLoadDatabase = 4268,
    IdDatabase = 4106,
    IdBrowseDatabase = 3801,
    IdClickAction = 3887,
    IdClickLayout = 4189,
    IdCloseWithWindow = 4225
};

QString SelectSessionFile()
{
    return ChooseFile({.title = text::SelectCaption,
                       .startFolder = GetProgramFolders().batchSessions,
                       .description = text::BatchSessionsFilter,
                       .pattern = "*.bms",
                       .defaultExtension = "bms"});
}

class ConfigBatchPage : public ConfigPage {
public:
    explicit ConfigBatchPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("Batch", sheetOutcome, text::TopicBatchSettings.id)
    {
        AddSession(Body().Group("Session:").VisibleIf(IsDataAcquisitionServer), config.batch);
        AddDatabase(Body().Group("Database:"), config.batch);
        Body().Stretch();
    }

private:
    static void AddSession(Form form, BatchSettings& batch)
    {
        const auto load = form.Check(IdLoadSession, "Load batch session file at startup:", batch.loadSessionAtStart);
        AddPathField(form, IdSession, IdBrowseSession, {}, batch.sessionFile, SelectSessionFile)
            .MaxLength(MaxSettingsPathLength)
            .EnabledIf(load);
        form.Check(IdStartSession, "Start batch session automatically", batch.startSession);
    }

    static void AddDatabase(Form form, BatchSettings& batch)
    {
        form.Check(IdSessionDatabase, "Load session database, when session is loaded", batch.loadSessionDatabase)
            .VisibleIf(IsDataAcquisitionServer);
        const auto load =
            form.Check(IdLoadDatabase, "Load the following database at startup", batch.loadDatabaseAtStart);
        AddPathField(form, IdDatabase, IdBrowseDatabase, {}, batch.startupDatabase,
                     [] { return SelectBatchDatabaseFile(FileUse::Open); })
            .MaxLength(MaxSettingsPathLength)
            .EnabledIf(load);
        Form click = form.Row("Action on batch double click:");
        const auto action = click.Choice(IdClickAction, {}, batch.clickAction, BatchClickActionNames());
        click.ChoiceOfTexts(IdClickLayout, {}, batch.clickLayout, Connected<WindowLayouts>().LayoutNames(nullptr))
            .VisibleIf(
                [action] { return action->currentIndex() == static_cast<int>(BatchClickAction::OpenCommonLayout); });
        form.Check(IdCloseWithWindow, "Close batch project automatically, when last window is closed",
                   batch.closeWithLastWindow);
    }

    void OnCommit() override
    {
        constexpr auto Autoload = "(Batch) Autoload session: %s (%s)";
        AuditSwitch(Autoload, config.batch.loadSessionAtStart, before.batch.loadSessionAtStart);
        AuditChange(Autoload, config.batch.sessionFile, before.batch.sessionFile);
        AuditSwitch(Autoload, config.batch.startSession, before.batch.startSession);
    }
};

} // namespace

void AddBatchPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigBatchPage>(sheet.outcome);
}
