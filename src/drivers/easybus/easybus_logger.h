#pragma once

// The data logger of a module. All wait, with the device selected.

#include "drivers/easybus/easybus_link.h"
#include "drivers/kit/driver_call.h"

#include <stop_token>

/// Has the logger run during a measurement. A module without one is left alone.
void StartEasybusLogger(const DriverCall& call, const EBDeviceSettings& module);
void EndEasybusLogging(int index);
/// A `ClockSetter` (recorder_clock.h).
bool SetEasybusClock(const DriverCall& call, bool query, const std::stop_token& stop);

inline constexpr int LeastEasybusInterval = 5;
inline constexpr int LongestEasybusInterval = 0xFFFF;
/// In seconds.
std::optional<int> ReadEasybusInterval(int index);
/// It clears the logger's memory. False when the module does not accept it.
bool ChangeEasybusInterval(int index, int seconds);
