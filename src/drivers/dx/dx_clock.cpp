#include "drivers/dx/dx_clock.h"

#include "common/time/waits.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/dx/dx_link.h"
#include "drivers/kit/opened_device.h"

namespace {

constexpr double ClockTolerance = 4;
constexpr int StopPause = 2000;
constexpr int StopChecks = 31;
constexpr int EngineeringAttempts = 6;
constexpr int EngineeringPause = 2000;

bool DXSendClock(const DriverCall& call)
{
    const bool engineering = IsDXP(call.device.type);
    if (engineering)
        EnterEngineeringMode(call.index, EngineeringAttempts, EngineeringPause);
    const bool accepted = SendClock(call, ',');
    if (engineering)
        LeaveEngineeringMode(call);
    return accepted;
}

} // namespace

bool DXSetClock(const DriverCall& call, bool query, const std::stop_token&)
{
    DXSettingsInfo& settings = DXDriver::SettingsOf(call.own);
    if (!settings.administrator)
        return false;
    const std::optional<Flags<RecorderState>> running = ReadRecorderState(call.index);
    if (!running)
        return false;
    const bool mustStop = IsDXP(call.device.type) && running->Has(RecorderState::Recording);
    if (mustStop && !settings.options.Has(DXOption::SetClockWhileRecording))
        return false;
    // Before the recording is stopped for nothing.
    if (query && IsRecorderClockOff(call.index, "SD?", ClockTolerance) != true)
        return false;
    if (!mustStop)
        return DXSendClock(call);

    settings.stoppedForClock = *running;
    AskRecorder(call.index, "PS1");
    AskRecorder(call.index, "TL1");
    SleepMilliseconds(StopPause);
    const bool wasSet = AwaitDXStateEnd(call.index, RecorderState::Recording, StopChecks) && DXSendClock(call);
    if (DXStartDAQ(call, *running))
        settings.stoppedForClock = {};
    return wasSet;
}

void RestartDXRecording(const DriverCall& call)
{
    const Flags<RecorderState> stopped = std::exchange(DXDriver::SettingsOf(call.own).stoppedForClock, {});
    if (stopped.IsEmpty())
        return;
    if (const OpenedDevice opened(call.index); opened)
        DXStartDAQ(call, stopped);
}
