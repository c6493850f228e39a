#pragma once

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_DOWNLOAD`: makes a project of the readings in the instrument's memory. GUI thread.
DeviceStatus HP34970DownloadMemory(const DriverCall& call);
