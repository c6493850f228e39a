#pragma once

#include "common/time/calendar.h"
#include "drivers/easybus/easybus_link.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/downloads/logger_download.h"
#include "drivers/kit/driver_call.h"
#include "engine/project/model/channels/channel_value.h"

struct EasybusRecord {
    TimeValue time = 0;
    ScanChannelInfo value = {};
};

struct EasybusMemory {
    EBDeviceSettings module;
    int interval = 1;                   ///< Seconds.
    std::vector<EasybusRecord> records; ///< The oldest first.
};

/// Reads the records of a time, which with a `last` of 0 goes up to the newest. False when the module does not answer
/// as it should, or `progress`, called before each block of records, does not want more. Waits, with the device
/// selected.
bool ReadEasybusMemory(int index, TimeRange range, const DownloadProgress& progress, EasybusMemory& memory);

/// For the driver's `GapRules`.
GapOutcome FetchEasybusGap(const GapFetch& fetch);
/// The answer to `DEV_CMD_DOWNLOAD`. GUI thread.
DeviceStatus DownloadEasybusToProject(const DriverCall& call, GapDownloader& gaps);
