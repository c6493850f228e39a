#pragma once

// Helpers on the program clock. Any thread.

#include "common/time/time_value.h"

#include <atomic>

/// The clock, or its whole second during the first tenth of that second.
TimeValue GetClockSnapped();

enum class RelativeTimeUnit : int {
    Minutes = 0,
    Hours = 1,
    Days = 2,
};

/// The fixed time, or when `relative` the clock less `amount` units.
TimeValue ComputeRelativeStartTime(bool relative, int amount, RelativeTimeUnit unit, TimeValue fixedTime);

void WaitForNextSecond();

/// Poll a word that another thread sets. False when the time-out passes first.
bool WaitForIntValue(const std::atomic<int>& variable, int value, double timeoutSeconds, int sleepMilliseconds);
bool WaitWhileIntValue(const std::atomic<int>& variable, int value, double timeoutSeconds, int sleepMilliseconds);
