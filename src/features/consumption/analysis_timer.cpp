#include "features/consumption/analysis_timer.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "features/consumption/resource_analysis.h"

#include <QScopedValueRollback>

namespace {

constexpr double SecondsBetweenRuns = 5;

std::vector<AnalysisDisplay*> displays;

std::vector<AnalysisDisplay*> DisplaysOf(const ResourceAnalysisInfo& analysis)
{
    std::vector<AnalysisDisplay*> showing;
    std::ranges::copy_if(displays, std::back_inserter(showing),
                         [&](AnalysisDisplay* display) { return display->Shows(analysis); });
    return showing;
}

bool IsShownElsewhere(const CProject& project, const ResourceAnalysisInfo& analysis)
{
    return analysis.state->webFlag || project.views.webAnalyses.contains(analysis.name);
}

} // namespace

AnalysisDisplay::AnalysisDisplay()
{
    displays.push_back(this);
}

AnalysisDisplay::~AnalysisDisplay()
{
    std::erase(displays, this);
}

void AnalysisTimer::Run(CProject& project)
{
    const TimeValue now = GetLocalTimeSeconds();
    if (m_busy || !project.HasRecordedData() || std::abs(now - m_lastRun) < SecondsBetweenRuns)
        return;
    for (const ResourceAnalysisInfo& analysis : project.settings.analyses) {
        const std::vector<AnalysisDisplay*> windows = DisplaysOf(analysis);
        const bool elsewhere = IsShownElsewhere(project, analysis);
        if ((windows.empty() && !elsewhere) || analysis.state->busy)
            continue;
        const TimeValue& due = analysis.state->nextRunTime;
        const bool clockWasSetBack = due > now + SecondsToNextRun(analysis);
        if (due == RAState::NotScheduled || clockWasSetBack)
            ScheduleNextRun(analysis);
        const bool forced = due < 0;
        if (forced ||
            (now >= due && (elsewhere || std::ranges::any_of(windows, &AnalysisDisplay::UpdatesAutomatically))))
            return Compute(project, analysis, forced);
    }
}

void AnalysisTimer::Compute(CProject& project, ResourceAnalysisInfo analysis, bool forced)
{
    const QScopedValueRollback busy(m_busy, true);
    const RAPeriod period = ComputeRAPeriod(analysis, GetProjectClock(project));
    ScheduleNextRun(analysis);
    WriteTrace(analysis.name, "RA Start");
    const std::optional<QStringList> keys = ResourceAnalysis(project, analysis, period.range);
    m_lastRun = GetLocalTimeSeconds();
    if (!keys)
        return;
    for (AnalysisDisplay* window : DisplaysOf(analysis)) {
        if (forced || window->UpdatesAutomatically())
            window->ShowComputed(period, *keys);
    }
    WriteTrace(analysis.name, "RA End");
}
