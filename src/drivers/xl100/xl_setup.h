#pragma once

// The logger's setup: received into a file and sent from one. GUI thread.

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_SETUP_EXPORT`.
DeviceStatus ReceiveXLSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_RESTORE`.
DeviceStatus XLRestoreSetup(const DriverCall& call);
/// The answer to `DEV_CMD_SETUP_ITEMS`: the channels' tags.
DeviceStatus XLReadSetupItems(const DriverCall& call);
