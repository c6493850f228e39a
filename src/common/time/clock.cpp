#include "common/time/clock.h"

#include "platform/clock.h"
#include "platform/wait_turns.h"

#include <algorithm>

namespace {

constexpr int MillisecondsInSecond = 1000;

} // namespace

TimeValue GetLocalTimeSeconds()
{
    return UtcMillisecondsToTimeValue(platform::Clock().UtcMilliseconds());
}

double GetTimeSecondsUtc()
{
    return static_cast<double>(platform::Clock().UtcMilliseconds() / MillisecondsInSecond);
}

double GetPerformanceSeconds()
{
    return platform::Clock().MonotonicSeconds();
}

void SleepMilliseconds(int milliseconds)
{
    constexpr int Piece = platform::WaitTurnInterval.count();
    for (; milliseconds > 0 && platform::HasWaitTurn(); milliseconds -= Piece) {
        platform::Clock().Sleep(std::min(milliseconds, Piece));
        if (!platform::TakeWaitTurn() || milliseconds <= Piece)
            return;
    }
    platform::Clock().Sleep(milliseconds);
}

TimeValue UtcMillisecondsToTimeValue(std::int64_t utcMilliseconds)
{
    const std::int64_t seconds = utcMilliseconds / MillisecondsInSecond;
    const std::int64_t wholeSeconds = seconds + platform::Clock().ZoneOffsetSeconds(seconds) + RuntimeZoneOffset;
    return static_cast<double>(wholeSeconds) +
           static_cast<double>(utcMilliseconds % MillisecondsInSecond) / MillisecondsInSecond;
}
