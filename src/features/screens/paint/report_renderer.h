#pragma once

#include "features/consumption/analysis_timer.h"
#include "features/consumption/paint/ra_chart.h"

/// The present period of a resource analysis on a process screen. The analysis timer keeps it up to date for as long
/// as it lives; drawing computes nothing. GUI thread only.
class RAReportRenderer : private AnalysisDisplay {
public:
    RAReportRenderer(CProject& project, const ResourceAnalysisInfo& analysis);

    void Draw(QPainter& painter, const QRect& rect) { m_chart.Draw(painter, Rect::FromQRect(rect)); }

private:
    bool Shows(const ResourceAnalysisInfo& analysis) override { return analysis.state == m_chart.analysis.state; }
    bool UpdatesAutomatically() const override { return true; }
    void ShowComputed(const RAPeriod& period, const QStringList& keys) override;

    std::weak_ptr<CProject> m_project;
    RAChart m_chart;
};

QStringList AnalysisNames(const CProject& project);
