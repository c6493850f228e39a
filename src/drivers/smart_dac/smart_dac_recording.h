#pragma once

// The recorder's own recording and its clock. The device is selected; these wait, so not on the measurement thread.

#include "drivers/smart_dac/smart_dac_settings.h"

#include <stop_token>

/// Both are false when the recorder refuses, or does not confirm it in time.
bool StartSmartDacBackup(int index);
bool StopSmartDacBackup(int index);

/// The scan interval, which goes to the device's record too. Starts the recording when the settings say so.
bool PrepareSmartDacForScans(const DriverCall& call, SmartDacBackupMode mode);

/// See `ClockSetter` (drivers/kit/recorder/recorder_clock.h).
bool SetSmartDacClock(const DriverCall& call, bool query, std::stop_token stop);
