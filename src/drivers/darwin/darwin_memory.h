#pragma once

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_DOWNLOAD`: lets the user choose a file of the system's memory and makes a project of it,
/// whose path is left in the block's text. GUI thread.
DeviceStatus ImportDarwinMemoryData(const DriverCall& call);
