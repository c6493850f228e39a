#include "drivers/mx_mw/mx/mx_clock.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/mx_mw/mx/mx_acquisition.h"

#include <cmath>

namespace {

constexpr int ClockTraceCategory = 72;
constexpr int ClockTimeout = 15;

void AwaitFirstScan(MXUnit& unit, const std::stop_token& stop)
{
    constexpr int MostAttempts = 21;
    constexpr int PauseMilliseconds = 500;
    MXFifo fifo;
    for (int attempt = 0; attempt < MostAttempts && !stop.stop_requested(); ++attempt) {
        SleepMilliseconds(PauseMilliseconds);
        if (fifo.Update(unit) && fifo.last >= 0)
            return;
    }
}

bool TimeSet(const DriverCall& call, bool query, const std::stop_token& stop)
{
    using Functions = ZelkMxFunctions;
    auto* const acquisition = dynamic_cast<MXAcquisition*>(call.own.driverRuntime.get());
    MXUnit& unit = MXUnit::Of(call.index);
    ZelkMxStatus status{};
    if (!acquisition || !unit.Call(&Functions::getStatus, &status) ||
        (query && !MXClockDiffers(status.time, acquisition->LongestInterval())))
        return false;
    TraceCategory(ClockTraceCategory, {}, "MX TimeSet");
    unit.Call(&Functions::setTimeout, ClockTimeout);
    unit.Call(&Functions::stopFifo);
    const bool wasSet = unit.Call(&Functions::setClock);
    unit.Call(&Functions::startFifo);
    unit.RestoreTimeout(call.device);
    acquisition->ForgetScans();
    AwaitFirstScan(unit, stop);
    return wasSet;
}

} // namespace

bool MXClockDiffers(std::int64_t unitTime, double longestInterval)
{
    constexpr double UsualDelay = 1;
    constexpr double LeastDifference = 2;
    return std::abs(GetTimeSecondsUtc() - static_cast<double>(unitTime) - UsualDelay) >
           2 * longestInterval + LeastDifference;
}

DeviceStatus SetMXClockWhenDue(const DriverCall& call)
{
    return SetClockWhenDue(call, TimeSet);
}
