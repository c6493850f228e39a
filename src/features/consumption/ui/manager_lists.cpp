#include "features/consumption/ui/manager_view.h"

#include "common/log/service_message.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/runtime/printouts.h"
#include "engine/settings/files/texts.h"
#include "features/consumption/consumption_report.h"
#include "features/consumption/texts.h"
#include "features/consumption/ui/analysis_dialogs.h"
#include "features/consumption/ui/costs_dialog.h"
#include "features/consumption/ui/ra_view.h"
#include "features/consumption/ui/report_dialogs.h"
#include "workbench/main/view_closing.h"
#include "workbench/windows/report_window.h"

namespace {

template <class Record>
QStringList NamesOf(const std::vector<Record>& records)
{
    QStringList names;
    for (const Record& record : records)
        names.append(record.name);
    return names;
}

template <class Record>
Record CopyOf(Record record)
{
    record.name.prepend(LoadResourceText(text::CopyOf));
    return record;
}

void ReloadWindowsOf(const CProject& project, const ResourceAnalysisInfo& analysis)
{
    for (XView* view : FindViews(&project, WindowKind::ResourceAnalysis)) {
        if (auto* window = dynamic_cast<RAView*>(view); window && window->Chart().analysis.state == analysis.state)
            window->CallUpdate(ProjectViewHint::RecordedDataChanged);
    }
}

} // namespace

RAManagerView::RAManagerView(CProject& project)
    : DefinitionListView(WindowKind::AnalysisManager, project, Right::ResourceAnalysis, text::ResourceAnalyzerTopic,
                         Icon::Bars)
{
}

QStringList RAManagerView::Names() const
{
    return NamesOf(m_project->settings.analyses);
}

void RAManagerView::Run(int row)
{
    UpdateDataFileInfo(*m_project);
    if (m_project->HasRecordedData())
        OpenRAWindow(*m_project, {.index = row});
    else
        ServiceMessage(text::NoDataAvailable);
}

std::optional<int> RAManagerView::Edit(Change change, int row)
{
    std::vector<ResourceAnalysisInfo>& analyses = m_project->settings.analyses;
    const bool inPlace = change == Change::Configure;
    const ResourceAnalysisInfo before = change == Change::Add ? ResourceAnalysisInfo() : analyses[row];
    DialogResourceAnalysisSettings dialog(*m_project, change == Change::Copy ? CopyOf(before) : before);
    before.state->inEdit = inPlace;
    const int result = dialog.DoModal();
    before.state->inEdit = false;
    if (result != IdOk || m_project->document.closing)
        return std::nullopt;

    const ResourceAnalysisInfo* stored = inPlace ? FindAnalysis(*m_project, before) : nullptr;
    row = static_cast<int>(stored ? stored - analyses.data() : std::ssize(analyses));
    StoreAnalysis(*m_project, stored ? std::optional(row) : std::nullopt, dialog.analysis);
    ReloadWindowsOf(*m_project, analyses[row]);
    Announce([&](RemoteConsumption& server) {
        return server.ZClientSetResourceAnalysis(*m_project, inPlace ? before.name : QString(), dialog.analysis);
    });
    return row;
}

void RAManagerView::Remove(int row)
{
    CloseViewsIf(m_project.get(), [](WindowKind kind) { return kind == WindowKind::ResourceAnalysis; });
    RemoveAnalysis(*m_project, row);
}

RAReportManagerView::RAReportManagerView(CProject& project)
    : DefinitionListView(WindowKind::ReportManager, project, Right::ResourceAnalysisReport, text::ResourceReporterTopic,
                         Icon::Table)
{
    AddConfigurationButton(IdCosts, text::CostDefinition, [this] { EditConsumptionCosts(*m_project); });
}

QStringList RAReportManagerView::Names() const
{
    return NamesOf(m_project->settings.reports);
}

std::optional<int> RAReportManagerView::FindAgain(int row, const QString& name) const
{
    const QStringList names = Names();
    const qsizetype found = row < names.size() && names[row] == name ? row : names.indexOf(name);
    return found < 0 ? std::nullopt : std::optional(static_cast<int>(found));
}

void RAReportManagerView::Run(int row)
{
    CProject& project = *m_project;
    const QString name = Names()[row];
    UpdateDataFileInfo(project);
    if (!project.HasRecordedData())
        return ServiceMessage(text::NoDataAvailable);
    const TimeRange recorded = RecordedRange(project, true);
    const TimeValue monthStart = ComputeRAPeriod({.range = RARange::Month}, recorded.last).range.first;
    const auto range =
        SelectTimeRange(project, {std::max(monthStart, recorded.first), recorded.last}, {.wholeRecording = true});
    // Others may have changed the reports and their channels meanwhile.
    const std::optional<int> chosen = FindAgain(row, name);
    if (!range || !chosen)
        return;
    RAReportInfo report = CopyReport(project, *chosen);
    const auto output = BuildReport(project, report, *range, true);
    if (!output || project.document.closing)
        return;

    SetPrintRange(project, *range);
    OpenReportWindow(*output);
    if (const std::optional<int> index = FindAgain(*chosen, name)) {
        std::vector<RAReportItemInfo>& items = project.settings.reports[*index].items;
        for (std::size_t item = 0; item < std::min(items.size(), report.items.size()); ++item)
            items[item].enteredValue = report.items[item].enteredValue;
    }
}

std::optional<int> RAReportManagerView::Edit(Change change, int row)
{
    std::vector<RAReportInfo>& reports = m_project->settings.reports;
    const bool inPlace = change == Change::Configure;
    const RAReportInfo before = change == Change::Add ? RAReportInfo() : CopyReport(*m_project, row);
    DialogRAReportSettings dialog(*m_project, change == Change::Copy ? CopyOf(before) : before);
    if (inPlace)
        reports[row].inEdit = true;
    const int result = dialog.DoModal();
    const std::optional<int> index = inPlace ? FindAgain(row, before.name) : std::nullopt;
    if (index)
        reports[*index].inEdit = false;
    if (result != IdOk || m_project->document.closing)
        return std::nullopt;

    row = index.value_or(static_cast<int>(reports.size()));
    StoreReport(*m_project, index, dialog.report);
    Announce([&](RemoteConsumption& server) {
        return server.ZClientSetResourceReport(*m_project, inPlace ? before.name : QString(), dialog.report);
    });
    return row;
}

void RAReportManagerView::Remove(int row)
{
    RemoveReport(*m_project, row);
}
