#include "common/system/measurement_rest.h"

#include "platform/io/input_wait.h"
#include "platform/wake_event.h"

#include <chrono>
#include <thread>
#include <vector>

namespace {

constexpr std::chrono::milliseconds Step{1};

platform::WakeEvent& WakeCall()
{
    // Never destroyed: a measurement thread that was abandoned in a driver may still come back to it.
    static platform::WakeEvent& event = *new platform::WakeEvent;
    return event;
}

/// Scans fall due as the clock steps to a new millisecond, so a pass that begins just then is not late for them.
std::chrono::nanoseconds ToNextStep()
{
    return Step - std::chrono::system_clock::now().time_since_epoch() % Step;
}

} // namespace

void WakeMeasurement()
{
    WakeCall().Set();
}

void RestUntilMillisecond(int ahead, std::span<const int> inputs)
{
    platform::WakeEvent& wakeCall = WakeCall();
    if (ahead > 1 && !wakeCall.IsSet()) {
        thread_local std::vector<platform::WatchedInput> watched;
        watched.assign({{wakeCall.Descriptor()}});
        for (const int input : inputs)
            watched.push_back({input});
        if (!platform::WaitForInput(watched, ToNextStep() + (ahead - 1) * Step))
            return;
        if (watched.front().hasInput) {
            wakeCall.Clear();
            return;
        }
    }
    // More answers may come meanwhile, and one pass takes them all.
    std::this_thread::sleep_for(ToNextStep());
    if (wakeCall.IsSet())
        wakeCall.Clear();
}
