#pragma once

#include <cstdint>

enum class DateOrder : std::uint8_t {
    MonthDayYear = 0,
    DayMonthYear = 1,
    YearMonthDay = 2,
};

/// Which week of a year is week 1.
enum class FirstWeekRule {
    ContainsFirstDay = 0,
    FirstFullWeek = 1,
    FirstFourDayWeek = 2,
};

/// How the user writes dates and numbers.
struct LocaleSettings {
    DateOrder dateOrder = DateOrder::DayMonthYear;
    char decimalSeparator = '.';
    char dateSeparator = '.';
    char timeSeparator = ':';
    int firstDayOfWeek = 0; ///< 0 Monday to 6 Sunday
    FirstWeekRule firstWeekRule = FirstWeekRule::FirstFourDayWeek;
};

/// Written at start-up, before the worker threads run; afterwards any thread may read it.
LocaleSettings& TheLocaleSettings();
