#pragma once

// Helpers on the program clock. Any thread.

#include "common/time/clock.h"
#include "common/time/time_value.h"
#include "platform/wait_turns.h"

#include <atomic>

/// The clock, or its whole second during the first tenth of that second.
TimeValue GetClockSnapped();

enum class RelativeTimeUnit : int {
    Minutes = 0,
    Hours = 1,
    Days = 2,
};

/// For whatever deletes by age: a clock that was set ahead counts only after a day, so that a wrong date for some
/// minutes costs nothing. The program's first call takes the clock as it is.
TimeValue GetClockForDeletion();

/// The fixed time, or when `relative` the clock less `amount` units.
TimeValue ComputeRelativeStartTime(bool relative, int amount, RelativeTimeUnit unit, TimeValue fixedTime);

/// How often something busy is looked at again.
inline constexpr int BusyPollMilliseconds = 10;

/// Waits until another thread has made the condition true. False when the time is over first, or the user cancels.
/// Timed on the steady clock, so that setting the wall clock neither stretches nor ends the wait.
template <class Condition>
bool WaitUntil(Condition condition, double seconds, int sleepMilliseconds = BusyPollMilliseconds)
{
    const double start = GetPerformanceSeconds();
    while (!condition()) {
        if (GetPerformanceSeconds() - start >= seconds || !platform::TakeWaitTurn())
            return false;
        SleepMilliseconds(sleepMilliseconds);
    }
    return true;
}

void WaitForNextSecond();

/// Poll a word that another thread sets. False when the time-out passes first.
bool WaitForIntValue(const std::atomic<int>& variable, int value, double timeoutSeconds, int sleepMilliseconds);
bool WaitWhileIntValue(const std::atomic<int>& variable, int value, double timeoutSeconds, int sleepMilliseconds);
