#pragma once

#include "common/time/time_value.h"

#include <QString>

// The way in for service staff: the name and the code of the maintenance settings, and the code of the day as password.

inline constexpr int DayCodePrefixLength = 3;

/// Three letters, at random.
QString MakeDayCodePrefix();

/// The prefix, then day and month in two digits each.
QString MakeDayCode(const QString& prefix, TimeValue day);

/// False while the name, the code or the prefix is not set. Any thread.
bool IsMaintenanceLogin(const QString& name, const QString& userId, const QString& password);

/// Gives an installation that has none its own prefix, and saves the settings.
void EnsureDayCodePrefix();
