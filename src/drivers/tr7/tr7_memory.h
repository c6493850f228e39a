#pragma once

#include "common/time/calendar.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/downloads/logger_download.h"
#include "drivers/tr7/tr7_logger.h"

struct TR7Record {
    TimeValue time = 0;
    std::array<DeviceScanValue, 2> values;
};

/// The logger's records of that time. `progress` gets the bytes read and their total, and ends it with false. Nothing
/// unless all have come. It waits; any thread but the measurement thread.
std::optional<std::vector<TR7Record>> ReadTR7Records(int index, const TR7Information& information, TimeRange range,
                                                     const DownloadProgress& progress);

/// `GapRules::fetch`.
GapOutcome FetchTR7Gap(const GapFetch& fetch);
/// The answer to `DEV_CMD_DOWNLOAD`.
DeviceStatus DownloadTR7Memory(const DriverCall& call, GapDownloader& gaps);
