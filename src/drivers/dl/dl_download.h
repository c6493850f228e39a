#pragma once

#include "drivers/kit/driver_call.h"

/// The answer to `DEV_CMD_DOWNLOAD`: stops the scope and makes a project of the waveform in its memory. GUI thread.
DeviceStatus DownloadDLMemory(const DriverCall& call);
