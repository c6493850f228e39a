#pragma once

// The ".tmf" files, which define ten time measurements each.

#include "engine/project/model/state/statistic_results.h"
#include "engine/settings/files/file_selection.h"

#include <optional>
#include <span>

inline constexpr int TimeMeasurementCount = 10;
inline constexpr int MaxTMFieldLength = 39;

/// Always `TimeMeasurementCount`: defaults follow those of the file. Nothing when it cannot be read.
std::optional<std::vector<TMInfo>> LoadTimeMeasurements(const QString& path);
/// A failure leaves an earlier file as it was.
bool SaveTimeMeasurements(const QString& path, std::span<const TMInfo> measurements);

/// Empty when cancelled. GUI thread.
QString SelectTimeMeasurementFile(FileUse use);

/// Brings the conditions as typed into the form of the file. False when one of them is not well-formed.
bool NormalizeTimeMeasurement(TMInfo& measurement);

/// Whether the value of a condition is a channel and not a number.
bool IsChannelReference(const QString& value);
