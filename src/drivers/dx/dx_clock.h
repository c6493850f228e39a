#pragma once

#include "drivers/kit/recorder/recorder_clock.h"

/// The `ClockSetter` of the recorders. A P model records nothing while its clock is set.
bool DXSetClock(const DriverCall& call, bool query, const std::stop_token& stop);
/// For the end of a measurement that has cut `DXSetClock` off before it could start the recording again.
void RestartDXRecording(const DriverCall& call);
