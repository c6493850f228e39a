#pragma once

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_DOWNLOAD`: makes a project of the readings in the instrument's buffer, and may clear that.
/// GUI thread.
DeviceStatus KE2700DownloadBuffer(const DriverCall& call);
