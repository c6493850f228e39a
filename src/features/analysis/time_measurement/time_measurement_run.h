#pragma once

#include "common/time/calendar.h"
#include "engine/project/model/state/statistic_results.h"

#include <QStringList>

#include <optional>

/// Runs the measurements of a ".tmf" file over the project's data file; without a range, over all of it. The results
/// replace `statistics.timeMeasurements`; after Cancel they are those found so far. False when there are none, because
/// the file or the data cannot be read. GUI thread.
bool RunTimeMeasurement(CProject& project, const QString& path, TimeRange range = {});

/// In seconds. Nothing for a measurement that is inactive, invalid or has not started.
std::optional<double> MeasuredDuration(const TMInfo& measurement);

/// A line for each active measurement of the last run.
QStringList TimeMeasurementResultLines(const CProject& project);
