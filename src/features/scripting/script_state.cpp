#include "features/scripting/script_state.h"

#include "common/connector.h"
#include "common/time/clock.h"
#include "engine/hooks/script_host.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/math_state.h"
#include "engine/project/queues/script_queue.h"

bool ScriptState::SetGlobalVariable(const QString& name, const QVariant& value)
{
    if (name.isEmpty())
        return false;
    const bool isNew = !GetGlobalVariable(name);
    m_variables.insert(name.toCaseFolded(), value);
    return isNew;
}

std::optional<QVariant> ScriptState::GetGlobalVariable(const QString& name) const
{
    const auto found = m_variables.find(name.toCaseFolded());
    return found == m_variables.end() ? std::nullopt : std::optional(*found);
}

void ScriptState::RaiseSelectionEvent(const std::array<int, 4>& values)
{
    m_selectionValues = values;
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        const bool running = project->IsMeasuring() || project->IsRemoteView();
        if (selectionTargets.Has(running ? SelectionTarget::RunningProjects : SelectionTarget::IdleProjects))
            Connected<ScriptHost>().CallScriptEvent(*project, ScriptEvent::StatusWindowEvent);
    }
    if (selectionTargets.Has(SelectionTarget::Script) && !selectionScript.isEmpty())
        Connected<ScriptHost>().StartScript({.file = selectionScript});
}

ScriptState& TheScriptState()
{
    static ScriptState state;
    return state;
}

namespace {

std::mutex offsetLock;
std::map<std::weak_ptr<const CProject>, double, std::owner_less<>> timeCounterOffsets;

} // namespace

double GetTimeCounterOffset(const CProject& project)
{
    const std::scoped_lock lock(offsetLock);
    const auto found = timeCounterOffsets.find(project.weak_from_this());
    return found != timeCounterOffsets.end() ? found->second : 0;
}

void SetTimeCounterOffset(const CProject& project, double seconds)
{
    const std::scoped_lock lock(offsetLock);
    std::erase_if(timeCounterOffsets, [](const auto& entry) { return entry.first.expired(); });
    timeCounterOffsets[project.weak_from_this()] = seconds;
}

double GetTimeMeasurementElapsed(const TimerInfo& timer)
{
    const double lap = timer.running ? GetPerformanceSeconds() - timer.startTime : 0;
    return timer.accumulatedSeconds + lap;
}

void WaitForScriptRun(int runNumber)
{
    constexpr int PollMilliseconds = 100;
    while (TheScriptQueue().IsQueued(runNumber))
        SleepMilliseconds(PollMilliseconds);
}
