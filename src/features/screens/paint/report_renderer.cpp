#include "features/screens/paint/report_renderer.h"

#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/scan/time_base.h"

RAReportRenderer::RAReportRenderer(CProject& project, const ResourceAnalysisInfo& analysis)
    : m_project(project.weak_from_this()), m_chart(analysis)
{
    const TimeValue now = GetProjectClock(project);
    m_chart.period = ComputeRAPeriod(analysis, now);
    m_chart.SetPeriod(project, now, RAComputation::ListOnly);
    analysis.state->nextRunTime = RAState::DueAtOnce;
}

void RAReportRenderer::ShowComputed(const RAPeriod& period, const QStringList& keys)
{
    // Its settings may have been edited since.
    const std::shared_ptr<CProject> project = m_project.lock();
    if (const ResourceAnalysisInfo* present = project ? FindAnalysis(*project, m_chart.analysis) : nullptr)
        m_chart.analysis = *present;
    m_chart.period = period;
    m_chart.keys = keys;
    PostCommand({.code = MF_CMD_UPDATE_STATUS_VIEW}, PostMode::UnlessQueued);
}

QStringList AnalysisNames(const CProject& project)
{
    QStringList names;
    for (const ResourceAnalysisInfo& analysis : project.settings.analyses)
        names << analysis.name;
    return names;
}
