#include "features/project_editor/ui/project/auto_file_sheet.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/system/program_folders.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "features/batch/texts.h"
#include "features/project_editor/ui/project/texts.h"
#include "toolkit/forms/form_table.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

constexpr int MaxFilesToKeep = 150;
constexpr int MaxFileNumber = 99999;
constexpr int FileNumberDigits = 5;
constexpr int MaxDays = 999;
constexpr int MaxHours = 23;
constexpr int MaxMinutes = 59;
constexpr int MaxMegabytes = 2000;

Field<XEdit> AddFileNumber(Form form, int id, const UiText& label, int& number, Text refusal)
{
    return form.Number(id, label, number).Range(0, MaxFileNumber, refusal).MaxLength(FileNumberDigits);
}

} // namespace

AutoFileDialog::AutoFileDialog(AutoFileSettings& settings, bool mayEdit, bool maySwitchOff)
    : XPropertyPage("Autofile setup"), m_settings(settings)
{
    SetHelpContext(text::AutoFileTopic.id);
    Form form = Body().Column().EnabledIf([mayEdit] { return mayEdit; });
    const auto mode = form.Radios(
        {}, settings.mode,
        {{IdOff, "Off"}, {IdStandard, "Standard"}, {IdExtended, "Extended"}, {IdBatchManager, "Batch manager"}},
        Qt::Horizontal);
    const auto button = [mode](AutoFileMode which) { return mode->Button(static_cast<int>(which)); };
    button(AutoFileMode::Off)->setEnabled(maySwitchOff);
    button(AutoFileMode::BatchManager)->setEnabled(false);
    const Condition standard = button(AutoFileMode::Standard);
    const Condition extended = button(AutoFileMode::Extended);

    using enum AutoFilePeriod;
    if (settings.standardPeriod < Hourly || settings.standardPeriod > Weekly)
        settings.standardPeriod = Hourly;
    form.ChoiceOfValues(IdPeriod, "Trigger type:", settings.standardPeriod,
                        {{"Hourly", Hourly}, {"Daily", Daily}, {"Weekly", Weekly}, {"Monthly", Monthly}})
        .EnabledIf(standard);
    const auto keep =
        form.Choice(IdFilesToKeep, "Number of files to keep:", settings.filesToKeep, {text::All}).EnabledIf([=] {
            return standard() || extended();
        });
    for (int count = 1; count <= MaxFilesToKeep; ++count)
        keep->addItem(QString::number(count));

    AddNumbering(form.Group({}).EnabledIf(extended));
    AddTriggers(form.Group({}).EnabledIf(extended));
}

void AutoFileDialog::AddNumbering(Form form)
{
    const auto start =
        AddFileNumber(form, IdStartNumber, "Start number:", m_settings.startNumber, text::InvalidAutoFileStart);
    AddFileNumber(form.Beside(start), IdEndNumber, "End number:", m_settings.endNumber, text::InvalidAutoFileEnd);
    Form row = form.Row();
    const Bound<int> restarts{[this] { return m_settings.stopAtEnd ? 0 : 1; },
                              [this](int index) { m_settings.stopAtEnd = index == 0; }};
    const auto atEnd =
        row.Radios({}, restarts, {{IdStopAtEnd, "Stop at end"}, {IdRestartWith, "Restart with:"}}, Qt::Horizontal);
    AddFileNumber(row, IdRestartNumber, {}, m_settings.restartNumber, text::InvalidAutoFileRestart)
        .EnabledIf(atEnd->Button(1));
    form.Choice(IdNaming, "Data filename definition:", m_settings.naming,
                {"Number", "Year_Number", "Year_Month_Number", "Year_Month_Day_Number"});
    form.Choice(IdRestartBehaviour, "In case of restart of data acquisition:", m_settings.restart,
                {"Ask for new AutoFile number", "Create new AutoFile without asking"});
}

void AutoFileDialog::AddTriggers(Form form)
{
    FormTable table(*this, form);
    int row = -1;
    const auto addTrigger = [&](int id, const char* caption, AutoFileTrigger trigger) {
        const auto on = table.Cell(++row, 0).Check(id, caption, FlagBit(m_settings.triggers, trigger));
        return table.Cell(row, 1).EnabledIf(on);
    };

    Form interval = addTrigger(IdIntervalTrigger, "Interval trigger", AutoFileTrigger::Interval);
    const auto addPart = [&](int id, const char* label, int& value, int maximum) {
        interval.Spin(id, label, value, 0, maximum).Range(0, maximum, text::InvalidAutoFileInterval);
    };
    addPart(IdDays, "Days:", m_settings.intervalDays, MaxDays);
    addPart(IdHours, "Hours:", m_settings.intervalHours, MaxHours);
    addPart(IdMinutes, "Minutes:", m_settings.intervalMinutes, MaxMinutes);

    AddFixpoint(addTrigger(IdFixpointTrigger, "Fixpoint trigger", AutoFileTrigger::Fixpoint));
    addTrigger(IdAlarmTrigger, "Alarm trigger", AutoFileTrigger::Alarm);
    addTrigger(IdSizeTrigger, "File size trigger", AutoFileTrigger::FileSize)
        .Number(IdSizeLimit, {}, m_settings.sizeLimitMegabytes)
        .Range(1, MaxMegabytes)
        .Unit("MB");
    addTrigger(IdScanTrigger, "Scan count trigger", AutoFileTrigger::ScanCount)
        .Number(IdScanLimit, {}, m_settings.scanLimit)
        .Range(0, INT_MAX);
}

void AutoFileDialog::AddFixpoint(Form form)
{
    const auto period = form.Choice(IdFixpointPeriod, {}, m_settings.fixpointPeriod,
                                    {"1 h", "6 h", "12 h", "Daily", "Weekly", "Monthly"})
                            .Width(10);
    const auto is = [period](FixpointPeriod which) { return period->currentIndex() == static_cast<int>(which); };
    const auto weekly = [is] { return is(FixpointPeriod::Weekly); };
    const auto hasTime = [is] { return is(FixpointPeriod::Weekly) || is(FixpointPeriod::Daily); };
    form.Choice(IdWeekday, {}, m_settings.fixpointWeekday, WeekdayChoices()).VisibleIf(weekly);
    form.Spin(IdFixpointHour, "Hour:", m_settings.fixpointHour, 0, MaxHours).VisibleIf(hasTime);
    form.Spin(IdFixpointMinute, "Minute:", m_settings.fixpointMinute, 0, MaxMinutes).VisibleIf(hasTime);
    form.Widget().setMinimumWidth(form.Widget().sizeHint().width());
}

DialogProjectEres::DialogProjectEres(ElectronicRecords& settings, ScriptEventEntry& recordScript, bool readOnly)
    : XPropertyPage("Batchfiles")
{
    SetHelpContext(text::BatchFilesTopic.id);
    Form conversion = Body().Group("Conversion of AutoFiles into batchfiles:");
    const auto on = conversion.Check(IdEnable, "Enable creation of batchfiles", settings.enabled).SetEnabled(!readOnly);
    Form form = conversion.Column().EnabledIf(on);
    AddPathField(form, IdDestination, IdBrowseDestination, "Destination directory:", settings.destinationFolder,
                 [] { return SelectFolder(); });
    const auto database = AddPathField(form, IdDatabase, IdBrowseDatabase, "Database:", settings.database, [] {
                              return SelectBatchDatabaseFile(FileUse::Open);
                          }).Required();
    on.OnChange([on, database] {
        if (on->isChecked() && database->text().isEmpty())
            database->setText(JoinPath(GetProgramFolders().batchDatabase, "Batches.bdb"));
    });
    form.Edit(IdDatabaseFolder, "Directory in database tree:", settings.databaseFolder);
    Form script = form.Row();
    const auto runScript = script.Check(IdRunScript, "Run script:", recordScript.enabled);
    AddPathField(script, IdScript, IdBrowseScript, {}, recordScript.file, SelectScriptFile).EnabledIf(runScript);
    form.Check(IdDeleteAutoFile, "Delete AutoFile", settings.deleteAutoFile);
    AddSigning(Body().Group("Signing:").EnabledIf(on), settings);
}

void DialogProjectEres::AddSigning(Form form, ElectronicRecords& settings)
{
    const auto levels =
        form.ChoiceOfValues(IdLevels, "Number of levels:", settings.signingLevels, {{"1", 1}, {"2", 2}, {"3", 3}})
            .Width(4);
    form.Row("Level:").Label("Description:");
    for (int level = 0; level < MaxSigningLevels; ++level) {
        form.Edit(IdFirstDescription + level, Format("%d:", level + 1), settings.levelDescriptions[level])
            .EnabledIf([levels, level] { return level <= std::max(levels->currentIndex(), 0); });
    }
}

AutoFileSheet::AutoFileSheet(const SettingsAccess& access)
    : XPropertySheet(text::AutoFile, nullptr, 0, DialogButtons::OkCancelHelp),
      autoFile(access.edited.settings.autoFile), batchFiles(access.edited.settings.electronicRecords),
      recordScript(access.edited.settings.automation.scripts[ScriptEvent::Unnamed])
{
    const CProject& document = access.document;
    MakePage<AutoFileDialog>(autoFile, access.mayEditBase,
                             !document.HasRecordedData() || !document.settings.autoFile.IsOn());
    if (access.mayEditBase && !access.edited.batch.linked)
        MakePage<DialogProjectEres>(batchFiles, recordScript, document.IsMeasuring());
}
