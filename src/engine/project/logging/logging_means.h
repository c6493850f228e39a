#pragma once

// The mean values that the cloud upload and the SQL logging pass on.

#include "common/time/time_value.h"

#include <memory>
#include <optional>
#include <vector>

class CProject;
struct RunningSum;

enum class LoggingService {
    Cloud,
    Sql
};

struct MeanRow {
    TimeValue time = 0;
    std::vector<std::optional<double>> means = {}; ///< by channel position; none without a valid value
};

/// The seconds that a row of recorded means stands for.
constexpr double LoggingPeriod(LoggingService service)
{
    return service == LoggingService::Cloud ? SecondsPerMinute : 10;
}

/// Of a counter, the mean is the last reading.
void AddToMean(RunningSum& sum, double value, bool isCounter);
/// Starts the sum anew.
std::optional<double> TakeMean(RunningSum& sum);

/// For a service that takes the project up: what is left of an earlier measurement is no part of the next row. The
/// service gets a row that has not been taken yet from the recorded data. GUI thread.
void ResetLoggingMeans(CProject& project, LoggingService service);
/// Adds the channels' current values to the means, and asks the services for a row when one is due. Measurement thread.
void FeedLoggingMeans(CProject& project, TimeValue clock);
/// The means since the row before, with the time of the latest scan; nothing while no row is due. GUI thread.
std::optional<MeanRow> TakeDueMeans(CProject& project, LoggingService service);

/// The running projects, then the other documents. Any thread.
std::vector<std::shared_ptr<CProject>> ProjectsToLog();
