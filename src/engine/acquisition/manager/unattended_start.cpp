#include "engine/acquisition/manager/unattended_start.h"

#include "common/format.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/engine_views.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/acquisition/manager/manager_windows.h"
#include "engine/acquisition/manager/texts.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/file/texts.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/stop_signal.h"

#include <limits>
#include <utility>

namespace {

constexpr int WaitStepMilliseconds = 10;
constexpr double BarUpdateDelaySeconds = 0.1;

} // namespace

void TestedStart::Prepare()
{
    isDue = true;
    if (!request)
        request.emplace(*project);
    if (!tests || tests->AreDone())
        tests = BeginDeviceTests(*project, tests ? &*tests : nullptr);
}

bool TestedStart::TakeTurn(std::chrono::milliseconds longest, bool hasPatience)
{
    return isDue && (IsGivenUp() || tests->Wait(longest) || !hasPatience) && std::exchange(isDue, false);
}

SeveralStarts::SeveralStarts(std::atomic<bool>& loadingProjects) : m_loadingProjects(loadingProjects)
{
    m_loadingProjects = true;
    TheStartState().startingSeveral = true;
}

SeveralStarts::~SeveralStarts()
{
    m_loadingProjects = false;
    TheStartState().startingSeveral = false;
    if (!IsServiceMode())
        Connected<DAManagerWindows>().SetStatusText({}, 0);
}

RetryRounds::RetryRounds() : m_delays(Startup()->autostartRetryDelays) {}

StartOptions RetryRounds::Options() const
{
    return HasRetriesLeft() ? StartOptions{StartOption::Silent, StartOption::SuspendOnlyWithConsent} : StartOptions();
}

double RetryRounds::DevicePatience(bool later) const
{
    constexpr double PatienceSeconds = 5;
    return later || HasRetriesLeft() ? PatienceSeconds : std::numeric_limits<double>::infinity();
}

void RetryRounds::ShowProgress(const QString& name, unsigned colour) const
{
    if (IsServiceMode())
        return;
    const QString progress = IsFirst() ? name + "..." : Format("%s %s: %d", name, text::StartTry, m_round + 1);
    Connected<DAManagerWindows>().SetStatusText(progress, colour);
}

bool RetryRounds::WaitForNext()
{
    return HasRetriesLeft() && WaitUnlessPaused(m_delays[m_round++]);
}

bool IsPausePressed()
{
    return PumpOneMessage().pausePressed;
}

bool WaitUnlessPaused(double seconds)
{
    for (const double end = GetPerformanceSeconds() + seconds; GetPerformanceSeconds() < end;) {
        if (IsPausePressed() || platform::IsStopRequested() || Connected<ProjectViews>().IsShuttingDown())
            return false;
        SleepMilliseconds(WaitStepMilliseconds);
    }
    return true;
}

void UnsuspendDevices(const CProject& project)
{
    if (!Startup()->resumeDevicesAtAutostart)
        return;
    for (const int index : ScanDeviceIndexes(project)) {
        DeviceInterfaceData& device = GetDevice(index);
        if (device.suspendAtStart == SuspendMode::Suspended && !device.inUse) {
            device.suspendAtStart = SuspendMode::Running;
            device.autoSuspended = false;
        }
    }
}

void ForgetReportedSuspensions()
{
    for (DeviceInterfaceData& device : ConfiguredDevices())
        device.suspensionReported = false;
}

bool AskToContinue(const Text& what)
{
    // Without windows there is nobody to object.
    const int seconds = Startup()->autostartQuestionSeconds;
    if (IsServiceMode() || !IsConnected<Prompts>() || seconds <= 0)
        return true;
    return ShowRequestDialog(text::ZelkMessage, what, text::Continue, {}, {.autoCloseSeconds = seconds}) == REQ_YES;
}

void PostOnlineLayout(const CProject& project, double delaySeconds)
{
    PostCommand({.code = MF_CMD_SHOW_LAYOUT,
                 .text1 = project.settings.onlineLayout.reference,
                 .value = ShowLayoutValue(LayoutSource::ByName),
                 .projectGuid = project.settings.guid,
                 .dueTime = GetLocalTimeSeconds() + delaySeconds});
}

void ScheduleBarUpdate()
{
    Connected<ProjectViews>().ScheduleControlBarUpdate(BarUpdateDelaySeconds);
}

void RefreshBars()
{
    if (IsServiceMode())
        return;
    ScheduleBarUpdate();
    Connected<EngineViews>().RefreshStatusBar();
}
