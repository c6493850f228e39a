#include "features/export/ui/export_feature.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "engine/hooks/data_export.h"
#include "engine/project/recording/texts.h"
#include "features/export/limit_export.h"
#include "features/export/paint/export_listing.h"
#include "features/export/text_export.h"
#include "features/export/texts.h"
#include "features/export/ui/automation/automation_sheet.h"
#include "features/export/ui/export_dialog.h"
#include "toolkit/lists/texts.h"
#include "toolkit/printing/print_document.h"

namespace {

void PrintListing(CProject& project, const ExportJob& job)
{
    PageLayoutPtr layout;
    if (!GetLayoutSelection(layout, {.project = &project, .slot = PrintLayoutSlot::Export, .singleFrameOnly = true}))
        return;
    const BusySection busy;
    const auto read = [&]() -> std::shared_ptr<PageContent> {
        ExportRows rows(project, job);
        if (!rows.HasData()) {
            ServiceMessage(text::RecordedFileGone);
            return nullptr;
        }
        rows.ShowProgress();
        auto listing = std::make_shared<ExportListing>(project, job.settings, rows);
        if (!listing->IsTooLong())
            return listing;
        ServiceMessageText("There are too many values to print. Choose a shorter time range.");
        return nullptr;
    };
    PrintDocument({.name = "ZELK Export", .layout = layout.get()},
                  MakePrintScope(&project, job.range, ExportedChannels(project, job)), read);
}

bool WriteChosenFile(CProject& project, const ExportJob& job)
{
    const ExportType type = job.settings.type;
    const Text description = type == ExportType::Ascii ? text::SettingsReportFilter
                             : type == ExportType::Csv ? text::CsvFiles
                                                       : text::ExportFiles;
    const QString file = AskExportFile(project, text::SelectExportFile, description, GetExportFileExtension(type));
    WriteTrace("Export2: " + FormatDateTime(job.range.first));
    return !file.isEmpty() && WriteExportFile(project, job, file);
}

class ExportCommands : public DataExport, public AutomationDialogs {
public:
    bool ExportProjectData(CProject& project, ExportSource source) override
    {
        if (source == ExportSource::RecordedData)
            return ExportWithDialog(project, {});
        return ExportWithDialog(project,
                                {.dataFile = project.files.zeroMeasurementFile, .flags = ExportFlag::WholeFile});
    }

    bool ExportLimitExceedings(CProject& project) override { return ExportLimitViolations(project); }

    void ExportRange(CProject& project, TimeRange range, const QString& dataFile) override
    {
        ExportWithDialog(project, {.range = range, .dataFile = dataFile});
    }

    void ExportLimitExceedingsInRange(CProject& project, TimeRange range, const QString& dataFile) override
    {
        ExportLimitViolations(project, range, dataFile);
    }

    std::optional<AutomationResult> EditAutomation(const SettingsAccess& access,
                                                   std::vector<CVImageExportInfo>& images) override
    {
        return RunAutomationSheet(access, images);
    }

private:
    Connection<DataExport> m_exports{*this};
    Connection<AutomationDialogs> m_automation{*this};
};

} // namespace

bool ExportWithDialog(CProject& project, const ExportRequest& request)
{
    const ProjectUse use(project);
    const std::optional<ExportJob> job = PrepareExport(project, request);
    if (!job)
        return false;
    ExportDialog dialog(&project, *job);
    const int result = dialog.DoModal();
    WriteTrace("Export1: " + FormatDateTime(dialog.job.range.first));
    if (result == ExportDialog::PrintResult)
        PrintListing(project, dialog.job);
    return result == IdOk && WriteChosenFile(project, dialog.job);
}

std::shared_ptr<void> RegisterExport()
{
    return std::make_shared<ExportCommands>();
}
