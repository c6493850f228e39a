#pragma once

// The data files that a QORN controller records by itself, each for a while from its start on. They are fetched by FTP.

#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/kit/driver_call.h"
#include "drivers/w750/w750_settings.h"

/// The local time at which a data file begins, from its name; nothing for another file.
std::optional<TimeValue> W750FileStart(const QString& remotePath);
/// The files that hold the gap, the oldest first: those that begin in it, and the last one before.
QStringList ChooseW750Files(QStringList remotePaths, const TimeRange& gap);

GapOutcome FetchW750Gap(const GapFetch& fetch);
/// The answer to `DEV_CMD_DOWNLOAD`.
DeviceStatus DownloadFromW750(const DriverCall& call, W750DeviceInfo& settings);
