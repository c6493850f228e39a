#pragma once

// What a power meter is told for a measurement. For an open device that the caller has selected; it waits.

#include "drivers/kit/driver_call.h"

/// Keeps the user off the front panel, or lets him back.
void LockWTPanel(const DriverCall& call, bool lock);
void PrepareWTMeasurement(const DriverCall& call);
/// The same for an instrument that was lost, and may have been switched off: it also gets back the form of its replies.
/// False when it does not answer.
bool RestoreWTMeasurement(const DriverCall& call);
