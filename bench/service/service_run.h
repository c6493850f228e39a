#pragma once

#include "support/child_process.h"

#include <QStringList>
#include <QTemporaryDir>

#include <cstdint>
#include <functional>

/// What a run of the service came to.
struct ServiceFigures {
    double cpuShare = 0; ///< of one core
    std::int64_t scans = 0;
    std::int64_t lostScans = 0;    ///< missing from the data file, damaged, or without values
    std::int64_t stalledScans = 0; ///< the same, but while a plain real-time thread was late, too
    double lateness99 = 0;         ///< seconds within which 99 % of the scans started; 0 when they were not probed
    bool alarmLogged = false;
};

struct ServiceLoad {
    QStringList example; ///< arguments of make-example
    double seconds = 10;
    bool probed = false;
    /// Begins when the service measures, and ends with what it returns.
    std::function<std::shared_ptr<void>()> company = {};
    /// Is given the working folder once the service has ended.
    std::function<void(const QString&)> check = {};
};

/// Runs `zelk -SERVICE` in a folder of its own. Throws when it does not measure or does not end in order.
ServiceFigures RunService(const ServiceLoad& load);

/// Seconds that the process has used so far, and those of its threads that have ended.
double CpuSeconds(qint64 process);

// For a process of their own, since they load a folder's settings.
void PrintTally(const QString& folder, double from);
/// Each row is the time of a scan, in seconds since 1970, and the mean of channel 1 since the row before, parted by
/// '|'. Prints how many agree with the recorded data, from the second on.
void PrintAgreeingRows(const QString& folder, const QStringList& rows);
