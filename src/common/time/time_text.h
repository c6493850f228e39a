#pragma once

// Times as text, in the date order and with the separators of TheLocaleSettings(). Any thread.

#include "common/time/time_value.h"

#include <QString>

#include <optional>

/// Any other stored number acts as DateTime.
enum class TimeLayout : int {
    DateTime = 0,     ///< "24.12.2024 13:05:09"
    Milliseconds = 2, ///< "24.12.2024 13:05:09.250"
    Seconds = 3,      ///< the TimeValue itself, 15 characters
    Date = 4,         ///< "24.12.2024"
    Time = 5,         ///< " 13:05:09", with the leading blank
    MonthYear = 6,    ///< "12.2024"
};

enum class MonthStyle : int {
    Configured = 0, ///< names when SetMonthNamesEnabled says so
    Name = 1,
    Number = 2,
};

/// The zero-based form always prints its month as a number.
QString FormatDateTime(TimeValue value, TimeLayout layout = TimeLayout::DateTime,
                       MonthStyle months = MonthStyle::Configured, TimeBase base = TimeBase::Calendar);
QString FormatTimeFields(const TimeFields& fields, TimeLayout layout = TimeLayout::DateTime,
                         MonthStyle months = MonthStyle::Configured);
/// The milliseconds that `TimeLayout::Milliseconds` shows for a fraction of a second.
int MillisecondsOf(double fraction);

QString GetMonthText(int month, MonthStyle style = MonthStyle::Configured);

/// Start-up only, after the language file has been read. Switches the names off until they are enabled.
void LoadMonthNames();
void SetMonthNamesEnabled(bool enabled);
bool MonthNamesEnabled();

struct DateParseOptions {
    bool elapsed = false;      ///< the text is zero-based: day, month and year count from 0
    bool dayMonthYear = false; ///< this order, whatever the user's
};

/// Reads fixed-width texts such as "24.12.2024 13:05:09". A two-digit year is kept as it stands.
std::optional<TimeFields> ParseDateTimeFields(QStringView text, DateParseOptions options = {});
/// 0.0 for a text that does not parse, InvalidTimeValue for a year before 1970.
TimeValue ParseDateTimeText(QStringView text, DateParseOptions options = {});

/// Replaces $MS, $Y2, $Y, $M, $D, $H, $I and $S.
[[nodiscard]] QString ExpandTimePlaceholders(TimeValue value, QString text);
/// With '?' for their digits: a file-name pattern for any time.
[[nodiscard]] QString MaskTimePlaceholders(QString text);
/// The current time as yyyymmddhhmmss.
QString MakeTimestampText();

/// "49:00:00" or "0:01:05.250".
QString FormatElapsedTime(double seconds, bool withMilliseconds = false);
/// "26:03:04", or with days, from one day on, "01days 02h:03m:04s".
QString FormatDuration(double seconds, bool withDays = false);
