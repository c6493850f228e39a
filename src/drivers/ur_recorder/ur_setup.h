#pragma once

#include "drivers/kit/management/recorder_setups.h"

inline constexpr char URSetupExtension[] = "pul";

/// The answer to `DEV_CMD_SETUP_RESTORE`: the whole setup, or one of its two parts. GUI thread.
DeviceStatus URRestoreSetup(const DriverCall& call);
