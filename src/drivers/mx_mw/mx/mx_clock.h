#pragma once

// The clock of an MX100, which the program keeps in step with the computer's.

#include "drivers/kit/driver_call.h"

#include <cstdint>

/// `unitTime` is UTC, and may be as old as the unit's longest interval.
bool MXClockDiffers(std::int64_t unitTime, double longestInterval);
/// The answer to `DEV_CMD_SET_CLOCK`. The unit begins its FIFOs anew when its clock is set. Measurement thread.
DeviceStatus SetMXClockWhenDue(const DriverCall& call);
