#pragma once

#include "engine/hooks/print_requests.h"
#include "engine/hooks/report_print_settings.h"

class PageLayout;

/// The content of the print jobs for resource analyses and their reports. Names are compared without regard to case.
/// Unconnected, a project has neither. GUI thread only.
class AnalysisPrintouts {
public:
    virtual ~AnalysisPrintouts() = default;

    /// The outputs of one of the project's automatic reports, without a range.
    virtual std::optional<ReportPrintJobInfo> AutomaticReportJob(const CProject&, int /*report*/) { return {}; }
    /// With its file image. Nothing when there is no such report, or it cannot be computed.
    virtual std::optional<ReportPrintSettings> ComputeReport(CProject&, const ReportPrintJobInfo&) { return {}; }
    /// Computes the period and prints it on the job's printer, without a dialog. The layout may be null.
    virtual bool PrintResourceAnalysis(CProject&, const RAPrintJobInfo&, const PageLayout*, const QString& /*printId*/)
    {
        return false;
    }
};
