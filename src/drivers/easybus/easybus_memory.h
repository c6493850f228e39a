#pragma once

#include "common/time/calendar.h"
#include "drivers/easybus/easybus_link.h"
#include "drivers/kit/downloads/gap_downloader.h"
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

enum class EasybusMemoryResult {
    Failed,
    Done, ///< Also when the memory has nothing of that time.
    Cancelled
};

/// Called before each block of records. False cancels.
using EasybusProgress = std::function<bool(double done, double total)>;

/// Reads the records of a time, which with a `last` of 0 goes up to the newest. Waits, with the device selected.
EasybusMemoryResult ReadEasybusMemory(int index, TimeRange range, const EasybusProgress& progress,
                                      EasybusMemory& memory);

/// For the driver's `GapRules`.
GapOutcome FetchEasybusGap(const GapFetch& fetch);
/// The answer to `DEV_CMD_DOWNLOAD`. GUI thread.
DeviceStatus DownloadEasybusToProject(const DriverCall& call, GapDownloader& gaps);
