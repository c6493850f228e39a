#include "engine/acquisition/engine/project_control.h"

#include "common/busy.h"
#include "common/system/measurement_rest.h"
#include "common/system/thread_rules.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/measurement/data_reduction.h"
#include "engine/project/logging/logging_means.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/writing/save_data.h"

#include <algorithm>

namespace {

constexpr double PauseWaitSeconds = 10;

void AnnouncePauseChange(CProject& project)
{
    project.run.jobs.Set(ProjectJob::RefreshTitles);
    TheDAManager().UpdateRunningProjects();
}

} // namespace

bool PauseProject(CProject& project)
{
    AssertGuiThread();
    AtomicFlags<RunState>& state = project.run.state;
    if (state.Has(RunState::Paused))
        return false;
    DoLongWork("Pausing measurement...", BusyFlag::NoCancel,
               [&](const WorkReport&) { TheEngine().WaitForScanEnd(project, PauseWaitSeconds); });
    {
        const ProjectLock lock(project);
        // A scan that never ended is given up: its time would be long past at the end of the pause.
        if (state.Take(RunState::ScanInProgress))
            state.Set(RunState::ScanArmed);
        state.Clear(RunState::Polling);
        state.Set(RunState::Paused);
        SaveRecordedScans(project);
    }
    AnnouncePauseChange(project);
    return true;
}

bool ContinueProject(CProject& project)
{
    AssertGuiThread();
    if (!project.run.state.Has(RunState::Paused))
        return false;
    {
        const ProjectLock lock(project);
        ResumeMeans(project);
        for (const LoggingService service : {LoggingService::Cloud, LoggingService::Sql})
            ResetLoggingMeans(project, service);
        const std::scoped_lock schedulesLock(project.history.lock);
        for (RAReportInfo& report : project.settings.reports)
            report.schedule.watchedSince = 0; // what fell due in the pause is made up for
        const std::scoped_lock mathLock(project.math.lock);
        ResumeControllers(project.math.running);
    }
    project.run.requests.Set(ScanRequest::MarkPauseEnd);
    project.run.state.Set({RunState::Polling, RunState::ScanArmed});
    project.run.state.Clear(RunState::Paused);
    WakeMeasurement();
    AnnouncePauseChange(project);
    return true;
}

void UpdateExternalControl()
{
    const auto projects = TheEngine().RunningProjects();
    TheEngine().externalControl = std::ranges::any_of(*projects, [](const auto& project) {
        return project->settings.external.startEnabled || project->settings.external.stopEnabled;
    });
}
