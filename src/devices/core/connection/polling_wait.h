#pragma once

#include "common/time/clock.h"

/// How often a busy port or device is looked at again.
inline constexpr int BusyPollMilliseconds = 10;

/// Waits until another thread has made the condition true. False when the time is over first.
template <class Condition>
bool WaitUntil(Condition condition, double seconds)
{
    const double start = GetPerformanceSeconds();
    while (!condition()) {
        if (GetPerformanceSeconds() - start >= seconds)
            return false;
        SleepMilliseconds(BusyPollMilliseconds);
    }
    return true;
}
