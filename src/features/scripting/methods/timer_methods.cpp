#include "features/scripting/methods/methods.h"

#include "common/strings/number_lists.h"
#include "common/time/clock.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/scan/time_base.h"
#include "features/project_editor/config_session.h"
#include "features/screens/button_actions.h"
#include "features/scripting/project_api.h"
#include "features/scripting/script_state.h"
#include "features/scripting/script_windows.h"

#include <QSet>
#include <QUuid>

#include <cmath>

namespace script {

namespace {

constexpr int OfRecordedData = 0x1;

float GetSampleRate(CProject& project)
{
    return static_cast<float>(project.settings.interval.seconds);
}

int SetSampleRate(CProject& project, float seconds, int)
{
    if (seconds < 0 || !std::isfinite(seconds))
        return 0;
    const ScanInterval former = project.settings.interval;
    {
        const ConfigurationLock lock(project);
        // As the script wrote it: 0.1, and not the float that is nearest to that.
        SetScanInterval(project, QString::number(seconds, 'g', std::numeric_limits<float>::digits10 + 1).toDouble());
        SetReductionTimeBase(project);
        PresetIntervalClass(project);
    }
    if (project.IsMeasuring())
        Connected<MeasurementControl>().ComputeDeviceSampleRate(project);
    Connected<ScriptWindows>().EditConfiguration(
        project, [&](ConfigSession& session) { ShowSampleRate(session, former, project.settings.interval); });
    if (!project.IsRemoteView() || HasServerRunScript(project))
        return 0;
    // A configuration window sends it with its other changes, unless it is cancelled. Each message has everybody load
    // the project anew, so one that the server has taken is not repeated.
    static QSet<QUuid> unsent;
    const QUuid guid = project.settings.guid;
    if (project.settings.interval.seconds != former.seconds)
        unsent += guid;
    if (unsent.contains(guid) && ApiSaveProjectConfiguration(project))
        unsent -= guid;
    return 0;
}

/// Null for a number that the bank lacks. Under `DataFileLock` and the math lock.
double* FindRegister(CProject& project, int number, int flags)
{
    MathState& math = project.math;
    if (number < 1 || number > std::ssize(math.prepared.registers))
        return nullptr;
    if (flags & OfRecordedData)
        return &math.prepared.registers[number - 1];
    // Before the first start there are no running ones yet.
    math.running.registers.resize(std::max(math.running.registers.size(), math.prepared.registers.size()));
    return &math.running.registers[number - 1];
}

bool StoreRegister(CProject& project, int number, float value, int flags)
{
    const std::scoped_lock lock(DataFileLock(), project.math.lock);
    double* place = FindRegister(project, number, flags);
    if (!place)
        return false;
    *place = value;
    if (!(flags & OfRecordedData))
        AddUniqueInt(project.math.scriptRegisters, number - 1, true);
    return true;
}

bool SetRegister(CProject& project, int number, float value, const QString&, int flags)
{
    const bool stored = StoreRegister(project, number, value, flags);
    // The server's registers soon replace those of a view.
    if (stored && project.IsRemoteView() && !(flags & OfRecordedData))
        RunButtonAction({static_cast<int>(SWButtonAction::SetRegister), {QString::number(number)}, value}, project);
    return stored;
}

float GetRegister(CProject& project, int number, int flags)
{
    const std::scoped_lock lock(DataFileLock(), project.math.lock);
    const double* place = FindRegister(project, number, flags);
    return place ? static_cast<float>(*place) : 0;
}

bool WithTimer(CProject& project, int number, const std::function<void(TimerInfo&)>& use)
{
    if (number < 1 || number > MathState::TimerCount)
        return false;
    const std::scoped_lock lock(project.math.lock);
    use(project.math.timers[number - 1]);
    return true;
}

bool SetTimerOffset(CProject& project, int number, double seconds, int)
{
    return WithTimer(project, number, [&](TimerInfo& timer) { timer.accumulatedSeconds = seconds; });
}

bool RunTimer(CProject& project, int number, int run, int)
{
    return WithTimer(project, number, [&](TimerInfo& timer) {
        if (!run)
            timer.accumulatedSeconds = GetTimeMeasurementElapsed(timer);
        else if (!timer.running)
            timer.startTime = GetPerformanceSeconds(); // so that no clock that is set changes it
        timer.running = run != 0;
    });
}

double GetTimer(CProject& project, int number, int)
{
    double seconds = 0;
    WithTimer(project, number, [&](TimerInfo& timer) { seconds = GetTimeMeasurementElapsed(timer); });
    return seconds;
}

void SetTimeCounterOffset(CProject& project, double seconds, int)
{
    ::SetTimeCounterOffset(project, seconds);
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(GetSampleRate), SCRIPT_METHOD(SetSampleRate),        SCRIPT_METHOD(SetRegister),
    SCRIPT_METHOD(GetRegister),   SCRIPT_METHOD(SetTimerOffset),       SCRIPT_METHOD(RunTimer),
    SCRIPT_METHOD(GetTimer),      SCRIPT_METHOD(SetTimeCounterOffset),
};

} // namespace

ScriptMethods TimerMethods()
{
    return Methods;
}

} // namespace script
