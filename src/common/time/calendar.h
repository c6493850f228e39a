#pragma once

// Calendar facts of a TimeValue. Any thread.

#include "common/time/time_value.h"

struct TimeRange {
    TimeValue first = 0;
    TimeValue last = 0;
};

/// Below 69 is 20xx, 69 to 99 is 19xx, anything higher stays.
int ExpandTwoDigitYear(int year);

/// 0 Monday to 6 Sunday.
int GetWeekdayIndex(TimeValue value);
/// 1 January is 1.
int GetDayOfYear(TimeValue value);
int GetDaysInMonth(TimeValue value);
bool IsLeapYear(TimeValue value);
/// By the first day of the week and the first-week rule of TheLocaleSettings().
int GetWeekOfYear(TimeValue value);

/// From day 1 of the fields' month, at their time of day, to one second before the same time a month later.
TimeRange GetMonthRange(TimeFields fields);
/// Midnight of the value's day.
[[nodiscard]] TimeValue TruncateToDay(TimeValue value);
