#pragma once

// The program's time value and its calendar fields. Any thread; nothing allocates or depends on the time zone.

/// The wall-clock date and time counted in seconds since 1970 as if it were UTC, plus RuntimeZoneOffset, with the
/// fraction of the second. 24 December 2024 13:05:09 is 1735063509.0 in every time zone and season.
using TimeValue = double;

inline constexpr int SecondsPerMinute = 60;
inline constexpr int SecondsPerHour = 3600;
inline constexpr int SecondsPerDay = 86400;
inline constexpr int DaysPerWeek = 7;
inline constexpr int MonthsPerYear = 12;

/// The TimeValue of 1 January 1970 00:00:00. Every stored time carries it.
inline constexpr int RuntimeZoneOffset = 5 * SecondsPerHour;
/// Values from here on, like negative ones, are split as the current time.
inline constexpr TimeValue TimeValueLimit = 4294967295.0;
/// What MakeTimeValue gives for a date that has no value.
inline constexpr TimeValue InvalidTimeValue = -1.0;

struct TimeFields {
    /// The formatCode with which the fraction belongs to the value; any other means whole seconds.
    static constexpr int WithFraction = 3;

    int day = 1;
    int month = 1;
    int year = 2000;
    int hour = 0;
    int minute = 0;
    int second = 0;
    double fraction = 0.0;
    int formatCode = WithFraction;

    bool operator==(const TimeFields&) const = default;
};

enum class TimeBase {
    Calendar,
    /// For durations: day, month and year count from 0. The value is the duration plus RuntimeZoneOffset.
    ZeroBased,
};

/// A value outside 0 <= value < TimeValueLimit gives the fields of the current time.
TimeFields SplitTimeValue(TimeValue value, TimeBase base = TimeBase::Calendar);

/// Fields out of range carry over (month 13, day 0). InvalidTimeValue before 1970 and after 3000.
TimeValue MakeTimeValue(const TimeFields& fields, TimeBase base = TimeBase::Calendar);

/// An OLE date counts days since 30 December 1899. The result has whole seconds.
TimeValue OleDateToTimeValue(double oleDate);
double TimeValueToOleDate(TimeValue value);

class QDateTime;
/// Both carry the wall-clock fields with milliseconds, whatever the zone of the QDateTime. The one returned is
/// marked UTC, so that an hour skipped by daylight saving stays valid.
TimeValue SystemTimeToTimeValue(const QDateTime& time);
QDateTime TimeValueToDateTime(TimeValue value);
