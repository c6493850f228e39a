#pragma once

#include "common/time/calendar.h"

#include <QString>
#include <optional>

/// Joins the project's monthly alarm files into a temporary one, cut down to the events of the range. The caller
/// deletes it. An empty name when there is no alarm file, nothing when the copy failed. Any thread.
std::optional<QString> CombineAlarms(const QString& projectPath, TimeRange range);
