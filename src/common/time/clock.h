#pragma once

#include "common/time/time_value.h"

#include <cstdint>

// The program clock. Any thread, no allocation. Tests set it with TestClock (tests/support/test_clock.h).

/// "Now": the local wall-clock time in whole milliseconds. It follows the computer's clock, so it can step back.
TimeValue GetLocalTimeSeconds();

/// Whole seconds since 1970 UTC. Not a TimeValue.
double GetTimeSecondsUtc();

/// Seconds since an arbitrary origin, for measuring intervals. Never steps.
double GetPerformanceSeconds();

void SleepMilliseconds(int milliseconds);

/// What the program clock shows at that moment.
TimeValue UtcMillisecondsToTimeValue(std::int64_t utcMilliseconds);
