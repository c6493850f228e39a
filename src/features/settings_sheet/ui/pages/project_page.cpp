#include "features/settings_sheet/ui/pages/pages.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/numbers/number_text.h"
#include "engine/hooks/file_import.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/settings/program/settings.h"
#include "features/settings_sheet/setting_texts.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"

namespace {

enum : int {
    IdHistory = 3203,
    IdErrorBuffer = 3835,
    IdDiskLimit = 3873,
    IdAlarmBuffer = 3281,
    IdBackupAlarms = 4181,
    IdAfterReconnect = 4358,
    IdAfterRestart = 4359,
    IdFromFiles = 4360,
    IdCheckAlarms = 4361,
    IdImportFolder = 3809,
    IdBrowseImport = 4394,
    IdBackupFolder = 3810,
    IdBrowseBackup = 4395,
    IdMoveFiles = 4396,
    IdDeleteFiles = 3279,
    IdDailyCheck = 4152,
    IdColumnWidth = 3026,
    IdAlarmColour = 4136,
    IdStaticColumns = 3667,
    IdHideTemplate = 4175,
    IdHideInExplorer = 4315,
    IdRememberLayout = 4135,
    IdManualNames = 4288,
    IdMarkLine = 3685,
    IdShowSaveMode = 4210,
    IdSortMode = 4295
};

constexpr int ShortestHistory = 20;
constexpr int LongestHistory = 100000;
constexpr int HistoryDigits = 6;
constexpr int SmallestBuffer = 10;
constexpr int LargestBuffer = 1000;
constexpr int BufferDigits = 4;
constexpr int NumberWidth = 9;
constexpr int MostStaticColumns = 4;
constexpr int NarrowestColumn = 8;
constexpr int LastListedColumn = 25;
constexpr int WidestColumn = 30;

QString AsComparableFolder(QString folder)
{
    folder = folder.replace('\\', '/').toUpper();
    return folder.endsWith('/') ? folder : folder + '/';
}

/// Text that is left as shown keeps the exact value.
Bound<QString> InMegabytes(float& bytes)
{
    const auto shown = [&bytes] { return Format("%g", bytes / BytesPerDiskMegabyte); };
    return {shown, [shown, &bytes](const QString& text) {
                if (text != shown())
                    bytes = static_cast<float>(std::max(0.0, ParseFloatValue(text) * BytesPerDiskMegabyte));
            }};
}

class ConfigProjectPage : public ConfigPage {
public:
    explicit ConfigProjectPage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("Projects", sheetOutcome, text::TopicProjectSettings.id)
    {
        AddOnline(Body().Group("Online settings:").VisibleIf(IsDataAcquisitionServer));
        AddGapFilling(Body().Group("Automatic gap filling:").VisibleIf(IsDataAcquisitionServer));
        Form bottom = Body().Row();
        Form left = bottom.Column();
        AddOffline(left.Group("Offline settings:"));
        AddCommon(left.Group("Common settings:"));
        AddConfiguration(bottom.Group("New / Configuration:"));
        Body().Stretch();
    }

private:
    void AddOnline(Form form)
    {
        ProjectDefaults& projects = config.projects;
        form.Number(IdHistory, "Project online history:", projects.onlineHistoryScans)
            .Range(1, LongestHistory)
            .MaxLength(HistoryDigits)
            .Unit("scans (max. 100000)");
        form.Number(IdErrorBuffer, "Data saving buffer for write errors:", projects.writeErrorBufferScans)
            .Range(1, LargestBuffer)
            .MaxLength(BufferDigits)
            .Unit("scans (max. 1000)");
        form.Edit(IdDiskLimit, "Warning, if free disk space is below:", InMegabytes(projects.diskLowLimit))
            .MaxLength(BufferDigits)
            .Width(NumberWidth)
            .Unit("MB");
        const auto alarms =
            form.Edit(IdAlarmBuffer,
                      "Alarm buffer size:", ClampedNumber(config.alarms.bufferEntries, SmallestBuffer, LargestBuffer))
                .Width(NumberWidth)
                .Unit("entries (max. 1000)");
        form.Beside(alarms).Check(IdBackupAlarms, "Backup alarm conditions", config.alarms.backupConditions);
    }

    void AddGapFilling(Form form)
    {
        GapFillingSettings& gaps = config.gapFilling;
        Form switches = form.Row();
        Form left = switches.Column();
        Form right = switches.Column();
        left.Check(IdAfterReconnect, "TCP/IP gap filling after reconnect", gaps.afterReconnect);
        right.Check(IdAfterRestart, "Fill gap after restart of project with <no data>", gaps.afterRestartWithoutData);
        const auto fromFiles = left.Check(IdFromFiles, "Gap filling with device file (e.g. FTP)", gaps.fromFiles);
        right.Check(IdCheckAlarms, "Check alarms during gapfilling", gaps.checkAlarms);
        AddFolderField(form, IdImportFolder, IdBrowseImport, "Import directory:", gaps.importFolder)
            .EnabledIf(fromFiles);
        m_backupFolder = AddFolderField(form, IdBackupFolder, IdBrowseBackup, "Backup directory:", gaps.backupFolder)
                             .EnabledIf(fromFiles);
        form.Radios("After import:", gaps.deleteAfterImport,
                    {{IdMoveFiles, "Move files to backup directory"}, {IdDeleteFiles, "Delete files"}}, Qt::Horizontal);
        form.Check(IdDailyCheck, "Daily data check with gap fillling using memory/FTP download", gaps.dailyDataCheck);
    }

    void AddOffline(Form form)
    {
        std::vector<ChoiceItem> widths = NumberItems(NarrowestColumn, LastListedColumn);
        widths.emplace_back(QString::number(WidestColumn), WidestColumn);
        int& width = config.display.numericColumnChars;
        const auto listed = [widths, &width] {
            return std::ranges::count(widths, width, &ChoiceItem::value) ? width : NarrowestColumn;
        };
        form.ChoiceOfValues(IdColumnWidth,
                            "Column width for numerical display:", {listed, [&width](int chosen) { width = chosen; }},
                            widths);
        form.Row().Choice(IdAlarmColour, "Alarm color definition:", config.display.alarmColorMode,
                          {"One limit for all alarms per level", "Alarm logfile"});
    }

    void AddCommon(Form form)
    {
        form.Choice(IdSortMode, "Display sort mode:", config.display.channelSortMode,
                    {"Project channel number", "Tag"});
        form.Check(IdRememberLayout, "Remember window layout", config.general.rememberWindowLayouts)
            ->setToolTip("Place and size of the project configuration");
    }

    void AddConfiguration(Form form)
    {
        ProjectDefaults& projects = config.projects;
        form.ChoiceOfValues(IdStaticColumns, "Show first", projects.staticColumns, NumberItems(0, MostStaticColumns))
            .Unit("columns on all pages")
            .VisibleIf(IsDataAcquisitionServer);
        form.Check(IdHideTemplate, "Hide template for empty projects", projects.hideEmptyTemplate);
        form.Check(IdHideInExplorer, "Hide template for explorer", projects.hideTemplateInExplorer);
        form.Check(IdManualNames, "Manual text input for channel names", projects.manualChannelNames);
        form.Check(IdMarkLine, "Mark active line", projects.markActiveLine);
        form.Check(IdShowSaveMode, "Show save mode selection", projects.showSaveMode)
            .VisibleIf(IsDataAcquisitionServer);
    }

    bool OnValidate() override
    {
        const GapFillingSettings& gaps = config.gapFilling;
        if (gaps.fromFiles && IsDataAcquisitionServer() &&
            AsComparableFolder(gaps.backupFolder).contains(AsComparableFolder(gaps.importFolder)))
            return Refuse(m_backupFolder, "The backup directory must not be a sub folder of the import directory!!!");
        ProjectDefaults& projects = config.projects;
        projects.onlineHistoryScans = std::max(projects.onlineHistoryScans, ShortestHistory);
        projects.writeErrorBufferScans = std::clamp(projects.writeErrorBufferScans, SmallestBuffer, LargestBuffer);
        return true;
    }

    void OnPublish() override
    {
        if (config.display.numericColumnChars != before.display.numericColumnChars)
            BroadcastViewUpdate(WindowKind::Numeric, ProjectViewHint::DataChanged);
    }

    void OnCommit() override
    {
        AuditBuffers(config.projects, before.projects);
        AuditGapFilling(config.gapFilling, before.gapFilling);
        AuditChange("(Project) : Maximum alarm entries: %d (%d)", config.alarms.bufferEntries,
                    before.alarms.bufferEntries);
        if (HasAudited())
            SetChangedMark();
    }

    void AuditBuffers(const ProjectDefaults& now, const ProjectDefaults& old)
    {
        AuditChange("(Project) Project online history: %d (%d)", now.onlineHistoryScans, old.onlineHistoryScans);
        AuditChange("(Project) Project configuration columns shown all the time: %d (%d)", now.staticColumns,
                    old.staticColumns);
        if (now.diskLowLimit != old.diskLowLimit)
            Audit(Format("(Project) Warning limit for disk low: %g (%g)", now.diskLowLimit, old.diskLowLimit));
        AuditChange("(Project) Disk write error buffer: %d (%d)", now.writeErrorBufferScans, old.writeErrorBufferScans);
    }

    void AuditGapFilling(const GapFillingSettings& now, const GapFillingSettings& old)
    {
        constexpr auto GapFilling = "(Project) Gap filling %s(%s)";
        if (AuditSwitch(GapFilling, now.afterReconnect, old.afterReconnect) && now.afterReconnect)
            Connected<FileImport>().ClearGapLists();
        AuditChange(GapFilling, now.importFolder, old.importFolder);
        AuditChange(GapFilling, now.backupFolder, old.backupFolder);
        if (now.afterRestartWithoutData != old.afterRestartWithoutData)
            Audit("Preset restart gap after project start");
        AuditSwitch("(Project) Check alarms during gap filling: %s (%s)", now.checkAlarms, old.checkAlarms);
    }

    Field<XEdit> m_backupFolder;
};

} // namespace

void AddProjectPage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigProjectPage>(sheet.outcome);
}
