#pragma once

// Trends, statistics and numeric tables for printouts without a window. GUI thread only.

#include "engine/hooks/print_requests.h"
#include "engine/project/windows/graph_settings.h"
#include "features/analysis/statistics/statistic_job.h"
#include "features/value_windows/paint/numeric/num_printout.h"

/// The path of the automatic file with that name or path; empty for none, and in a project without such files.
QString AutoFilePath(const CProject& project, const QString& nameOrPath);
/// Puts the ends of that automatic file, or of all the project's data, in place of times of 0.
TimeRange CompleteRange(CProject& project, TimeRange range, const QString& autoFile);

GraphicPrintJobInfo MakeGraphicRequest(CProject& project, const TrendPrintJob& job);

/// Nothing when there are no data, which is logged. The chosen channels get new numbers when a configuration moves them
/// meanwhile. With `exactEnd`, what comes after the range is left to the printout of the next one.
std::optional<MultiFramePrintJob> ComputeStatisticJob(CProject& project, StatisticPrintOptions& options,
                                                      TimeRange range, const QString& autoFile, bool exactEnd = false);

/// With the tag and comment lines that the channels need. `range` is complete.
NumTable MakeNumTable(CProject& project, TimeRange range, const QString& autoFile);
/// The positions of those channel numbers, or of all channels, in the order of their columns.
std::vector<int> PrintedPositions(CProject& project, const std::vector<int>& numbers);
