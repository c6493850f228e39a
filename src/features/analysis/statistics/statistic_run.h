#pragma once

// Computing a statistic from a project's recorded data, in one pass that keeps the windows alive. GUI thread.

#include "features/analysis/statistics/statistic_job.h"

enum class StatisticOutcome {
    Completed,
    Cancelled, ///< by the user, or because the project closes; the results are those of what was read
    NoData,
};

/// Fills the job's results for its range and columns. Unless the job reads the project's files it reads `dataFile`,
/// or without one the project's data file.
StatisticOutcome ComputeStatistics(CProject& project, MultiFramePrintJob& job, const QString& dataFile = {});

/// Hands the results to text tokens and scripts; does nothing unless they are complete.
void StoreStatisticResult(CProject& project, const MultiFramePrintJob& job);

/// The statistic of print jobs and scripts: fills in the times, columns and rows that the job leaves open, computes
/// and stores. A measuring project needs a start time or the name of one of its automatic files; a stopped one reads
/// that file or else its data file. True when the result is complete.
bool RunProjectStatistic(CProject& project, MultiFramePrintJob& job, const QString& autoFileName = {});

/// Asks for the job's range, proposing the one it has, and in a measuring project whether to read all automatic files.
/// False, with nothing changed, when cancelled.
bool SelectStatisticTimeRange(const CProject& project, MultiFramePrintJob& job);
