#pragma once

#include <span>

// The measurement thread rests between two passes for as long as it knows of no work. Whoever asks something of it from
// another thread wakes it, or the request waits for the end of that rest.

/// Has the next pass begin at once, or within a millisecond after the present one. Any thread.
void WakeMeasurement();

/// Returns as the clock steps to the millisecond that is so many ahead, or to the next one after one of the descriptors
/// has input, or when `WakeMeasurement` is called. Measurement thread.
void RestUntilMillisecond(int ahead, std::span<const int> inputs = {});
