#pragma once

#include "common/time/calendar.h"
#include "drivers/kit/driver_call.h"

#include <functional>
#include <optional>

class GapDownloader;
struct DownloadRequest;

/// Gets the amount read so far and the total. False once the user has cancelled.
using DownloadProgress = std::function<bool(double done, double total)>;

/// What a logger does for `DownloadLoggerMemory`.
struct LoggerReader {
    /// Reads the records of that time and returns their number; nothing when that failed or was cancelled.
    std::function<std::optional<qsizetype>(TimeRange range, const DownloadProgress& progress)> read;
    /// Makes the project of them, with a `DownloadedProject`.
    std::function<DeviceStatus(const QString& projectPath)> store;
};

/// Has the service do the download when that measures with the device. False when it doesn't.
bool DownloadThroughService(const DriverCall& call, const DownloadRequest& request);

/// Asks for the time and the project of a download. Nothing when the user leaves it or the service does it, which
/// `answer` then tells.
std::optional<DownloadRequest> BeginDownload(const DriverCall& call, DeviceStatus& answer);

/// The answer to `DEV_CMD_DOWNLOAD` of a logger that also fills gaps: asks for the time and the project, has the
/// service do it when that measures with the logger, shows the progress, and says what went wrong.
DeviceStatus DownloadLoggerMemory(const DriverCall& call, GapDownloader& gaps, const LoggerReader& reader);
