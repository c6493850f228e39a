#pragma once

#include "engine/hooks/resource_analyses.h"
#include "features/consumption/analysis_timer.h"

/// What the engine asks of the analyses and reports.
class ConsumptionService : public ResourceAnalyses {
public:
    void LoadRADataPoints(CProject& project) override;
    void SaveRADataPoints(CProject& project) override;
    void InvalidateRADataPoints(CProject& project, TimeValue from, TimeValue to) override;
    void RenumberAnalysisChannels(CProject& project, const std::function<int(int number)>& renumber) override;
    void RunResourceAnalysisTimer(CProject& project) override { m_timer.Run(project); }
    std::vector<DueReport> TakeDueReports(CProject& project, TimeValue now) override;
    void ResetReportSchedules(CProject& project, TimeValue time) override;
    void TakeOverAnalyses(CProject& project, const CProject& source, bool wholeLists) override;
    bool HasAutomaticReport(const CProject& project) override;
    std::vector<AnalysisPeriod> ComputeRAPeriods(CProject& project, TimeValue end) override;
    void LoadResourceCosts() override;

private:
    AnalysisTimer m_timer;
};
