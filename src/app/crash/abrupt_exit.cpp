#include "app/crash/abrupt_exit.h"

#include "common/log/log.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/saving/save_manager.h"

#include <cstdlib>
#include <list>

namespace {

/// Touches no window. The projects stay locked, so that no scan follows the last one written.
[[noreturn]] void SaveScansAndLeave()
{
    WriteTraceText("The display is gone");
    const auto running = TheEngine().RunningProjects();
    std::list<ProjectLock> held;
    for (const std::shared_ptr<CProject>& project : *running) {
        held.emplace_back(*project);
        const std::scoped_lock lock(project->history.lock);
        if (!project->run.condition.Has(ProjectState::RecordingStopped))
            SaveData(*project, {.flush = true});
    }
    TheSaveManager().FlushAndStop();
    FlushTraceBuffer(true);
    std::_Exit(EXIT_FAILURE);
}

/// exit() destroys the objects of its thread before any static one, so here the program is still whole.
struct ExitWatch {
    bool armed = false;

    ~ExitWatch()
    {
        if (armed)
            SaveScansAndLeave();
    }
};
thread_local ExitWatch watch;

} // namespace

AbruptExitGuard::AbruptExitGuard()
{
    watch.armed = true;
}

AbruptExitGuard::~AbruptExitGuard()
{
    watch.armed = false;
}
