#pragma once

#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/driver_call.h"

/// For the driver's `GapRules`.
GapOutcome FetchRMSGap(const GapFetch& fetch);
/// The answer to `DEV_CMD_DOWNLOAD`. GUI thread.
DeviceStatus DownloadRMSMemory(const DriverCall& call, GapDownloader& gaps);
