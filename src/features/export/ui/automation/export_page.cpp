#include "features/export/ui/automation/automation_sheet.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/texts.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/recording/texts.h"
#include "engine/settings/files/file_selection.h"
#include "features/export/texts.h"
#include "features/export/ui/automation/image_export_dialog.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "workbench/dialogs/scheduler_dialog.h"

namespace {

constexpr int LongestFileName = 256;
constexpr int LongestInvalidText = 20;

std::vector<ChoiceItem> DelimiterChoices()
{
    constexpr int LastCode = 255;
    constexpr std::string_view Named = "!#$&/:;=";
    std::vector<ChoiceItem> choices;
    for (int code = 1; code <= LastCode; ++code) {
        const bool named = Named.find(static_cast<char>(code)) != Named.npos;
        choices.emplace_back(Format(code == '\t' ? "%d Tab" : named ? "%d  %c" : "%d", code, code), code);
    }
    return choices;
}

/// What else stands behind a dot may be a part of the time, as in "Oven $D.$M.$Y".
QString WithoutPictureExtension(const QString& file)
{
    return HasExtension(file, {"bmp", "jpg", "jpeg", "png", "tif", "tiff", "gif", "ico"}) ? RemoveFileExtension(file)
                                                                                          : file;
}

class AutomationExportListCtrl : public XListCtrl {
public:
    explicit AutomationExportListCtrl(std::vector<CVImageExportInfo>& images) : m_images(images)
    {
        gridLines = keyboardNavigation = true;
        AddColumn(LoadResourceText(text::SettingsExport), 70, Qt::AlignHCenter);
        AddColumn(LoadResourceText(text::Device), 100);
        AddColumn(LoadResourceText(text::Options), 160);
        AddColumn(LoadResourceText(text::FilenameColumn), 270);
        for (const CVImageExportInfo& image : images) {
            const int row = AddRow({{},
                                    GetDeviceName(image.device.type, image.device.specifier),
                                    OptionsText(image.settings),
                                    image.settings.fileName});
            SetCellCheck(row, ExportColumn, image.settings.exportFlags.Has(ImageExportFlag::EachScan));
            SetCellButton(row, OptionsColumn, ButtonZone::RightEnd);
            SetCellButton(row, FileColumn, ButtonZone::RightEnd);
            SetCellEditable(row, FileColumn);
        }
    }

    void Store()
    {
        CommitEdit();
        for (int row = 0; row < GetItemCount(); ++row) {
            ImageExportSettings& settings = m_images[row].settings;
            settings.exportFlags.Assign(ImageExportFlag::EachScan, IsCellChecked(row, ExportColumn));
            settings.fileName = WithoutPictureExtension(GetCellText(row, FileColumn));
            if (!settings.fileName.isEmpty())
                settings.fileName += settings.format == ImageFileFormat::Jpg ? ".jpg" : ".bmp";
        }
    }

    bool HasAllFileNames()
    {
        CommitEdit();
        for (int row = 0; row < GetItemCount(); ++row) {
            if (IsCellChecked(row, ExportColumn) && GetCellText(row, FileColumn).trimmed().isEmpty())
                return false;
        }
        return true;
    }

protected:
    bool OnCellButton(int row, int column, QString& text) override
    {
        if (column == FileColumn) {
            text = SelectImageFile();
            return !text.isEmpty();
        }
        DialogImageExportSettings dialog(m_images[row].settings);
        if (dialog.DoModal() != IdOk)
            return false;
        m_images[row].settings = dialog.settings;
        text = OptionsText(dialog.settings);
        return true;
    }

private:
    enum Column {
        ExportColumn,
        DeviceColumn,
        OptionsColumn,
        FileColumn
    };

    static QString OptionsText(const ImageExportSettings& settings)
    {
        return Format("%g°C - %g°C  %d%%", settings.minimumTemperature, settings.maximumTemperature, settings.scaling);
    }

    std::vector<CVImageExportInfo>& m_images;
};

} // namespace

DialogAutomationExport::DialogAutomationExport(AutomationSettings& settings, std::vector<CVImageExportInfo>& images)
    : XPropertyPage("Export")
{
    AutoExportSettings& line = settings.autoExport;
    Form data = Body().Group("Export of channel data:");
    data.Check(IdAtStop, "Export on end of data acquisition", FlagBit(settings.flags, AUTOMATION_EXPORT_AT_STOP));
    data.Check(IdAtAutoFile, "Export, if AutoFile has been finished",
               FlagBit(settings.flags, AUTOMATION_EXPORT_AT_AUTOFILE));
    data.Separator();
    Form triggers = data.Row();
    const auto eachScan = triggers.Check(IdEachScan, "Export to file with each scan",
                                         FlagBit(settings.flags, AUTOMATION_EXPORT_EACH_SCAN));
    const auto scheduled = triggers.Check(IdByScheduler, "Export scan based on scheduler", line.byScheduler);
    triggers.Button(IdSchedule, "Set scheduler...", [&line] { DialogScheduler(line.schedule).DoModal(); });
    AddLineSettings(data.Column().EnabledIf([=] { return eachScan->isChecked() || scheduled->isChecked(); }), line);

    const auto list = Body().Group("Export of image data:").Add(IdImages, new AutomationExportListCtrl(images));
    list.Check([list] { return list->HasAllFileNames(); }, "Please enter a file name for each image to export.");
    AddExchange({}, [list] { list->Store(); });
}

void DialogAutomationExport::AddLineSettings(Form form, AutoExportSettings& settings)
{
    Form target = form.Row();
    const auto path =
        target.Radios({}, settings.useFixedFile,
                      {{IdProjectPath, "Use project data path"}, {IdFixedFile, "Write to file:"}}, Qt::Horizontal);
    const auto file = target.Edit(IdFile, {}, settings.file).MaxLength(LongestFileName).EnabledIf(path->Button(1));
    file.Check([file] { return !file->isEnabled() || !file->text().trimmed().isEmpty(); },
               "Please enter a file name for the export.");

    Form format = form.Row();
    format.Radios({}, settings.overwrite, {{IdAppend, "Append data"}, {IdOverwrite, "Overwrite data"}}, Qt::Horizontal);
    format.ChoiceOfValues(IdDelimiter, "Delimiter:", settings.delimiter, DelimiterChoices()).Width(10);
    format.Check(IdEvents, "Export events", settings.exportEvents);

    Form invalid = form.Row();
    invalid.Radios("Output of invalid data:", settings.invalidOutput, {{IdAsText, "Text"}, {IdAsValue, "Value"}});
    Form edits = invalid.Column();
    edits.Edit(IdInvalidText, {}, settings.invalidText).MaxLength(LongestInvalidText).Width(LongestInvalidText);
    edits.Number(IdInvalidValue, {}, settings.invalidValue).Width(LongestInvalidText);
    invalid.Stretch();
}
