#pragma once

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_DOWNLOAD`: moves all samples of the instrument into a project.
DeviceStatus DownloadPMSMemory(const DriverCall& call);
