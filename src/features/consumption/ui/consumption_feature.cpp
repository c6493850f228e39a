#include "features/consumption/ui/consumption_feature.h"

#include "common/connector.h"
#include "engine/hooks/analysis_printouts.h"
#include "engine/project/model/project.h"
#include "features/consumption/consumption_report.h"
#include "features/consumption/texts.h"
#include "features/consumption/ui/manager_view.h"
#include "features/consumption/ui/ra_view.h"

namespace {

class ConsumptionPrintouts : public AnalysisPrintouts {
public:
    std::optional<ReportPrintJobInfo> AutomaticReportJob(const CProject& project, int index) override
    {
        if (index < 0 || index >= std::ssize(project.settings.reports))
            return std::nullopt;
        const RAReportInfo& report = project.settings.reports[index];
        return ReportPrintJobInfo{.print = report.print,
                                  .writeFile = report.writeFile,
                                  .name = report.name,
                                  .report = index,
                                  .layoutFile = report.printLayout,
                                  .printer = report.printer,
                                  .fileName = report.exportFile};
    }

    std::optional<ReportPrintSettings> ComputeReport(CProject& project, const ReportPrintJobInfo& job) override
    {
        const std::vector<RAReportInfo>& reports = project.settings.reports;
        const auto isMeant = [&](const RAReportInfo& report) {
            return report.name.compare(job.name, Qt::CaseInsensitive) == 0;
        };
        const bool isInPlace = job.report >= 0 && job.report < std::ssize(reports) && isMeant(reports[job.report]);
        const auto found = isInPlace ? reports.begin() + job.report : std::ranges::find_if(reports, isMeant);
        if (found == reports.end())
            return std::nullopt;
        RAReportInfo report = CopyReport(project, static_cast<int>(found - reports.begin()));
        return BuildReport(project, report, job.range, false);
    }

    bool PrintResourceAnalysis(CProject& project, const RAPrintJobInfo& job, const PageLayout* layout,
                               const QString& printId) override
    {
        const ResourceAnalysisInfo* analysis = FindAnalysis(project, job.name, Qt::CaseInsensitive);
        if (!analysis)
            return false;
        RAChart chart(*analysis);
        return chart.SetPeriod(project, job.time) && PrintRAChart(project, chart, layout, job.printer, printId);
    }

private:
    Connection<AnalysisPrintouts> m_connection{*this};
};

template <class View>
void RegisterList(WindowKind kind, Text title)
{
    TheWindowRegistry().Register(kind, [title](const WindowRequest& request) {
        return request.project ? DefinitionListView::Framed(std::make_unique<View>(*request.project), title) : nullptr;
    });
}

} // namespace

std::shared_ptr<void> RegisterConsumption()
{
    TheWindowRegistry().Register(WindowKind::ResourceAnalysis, MakeRAFrame);
    RegisterList<RAManagerView>(WindowKind::AnalysisManager, text::ResourceAnalyzerTitle);
    RegisterList<RAReportManagerView>(WindowKind::ReportManager, text::ConsumptionReportTitle);
    return std::make_shared<ConsumptionPrintouts>();
}
