#pragma once

// What the logger has in its memory: for gaps of running projects, and as a project of its own.

#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/driver_call.h"
#include "drivers/pwx700/pwx_settings.h"
#include "engine/devices/table/scan_record.h"

#include <functional>

/// The rows of one measuring device, which has an interval of its own.
struct PWXRows {
    int channels = 0;
    std::vector<double> times; ///< In UTC.
    std::vector<DeviceScanValue> values;
};

/// The rows of all of them on one time base.
struct PWXScans {
    std::vector<double> times; ///< On the program's clock.
    std::vector<DeviceScanValue> values;
    double interval = 60;
};

/// A channel keeps its value from one of its rows to the next. Of the result, only the scans within `range`, in UTC.
PWXScans MergePWXRows(const std::vector<PWXRows>& rows, const TimeRange& range = {0, TimeValueLimit});

/// For the download thread.
GapOutcome FetchPWXGap(const GapFetch& fetch);

/// The answer to `DEV_CMD_DOWNLOAD`. It holds the download thread off.
DeviceStatus DownloadFromPWX(const DriverCall& call, const PWXConfig& settings, GapDownloader& gaps);
