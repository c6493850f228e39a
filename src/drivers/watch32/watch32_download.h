#pragma once

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_DOWNLOAD`: a project of the station's stored scans.
DeviceStatus DownloadWatch32Memory(const DriverCall& call);
