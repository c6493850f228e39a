#include "common/time/calendar.h"

#include "common/time/locale_settings.h"

#include <QDate>

namespace {

QDate DateOf(TimeValue value)
{
    const TimeFields fields = SplitTimeValue(value);
    return {fields.year, fields.month, fields.day};
}

QDate StartOfWeek(QDate date, int firstDayOfWeek)
{
    return date.addDays(-((date.dayOfWeek() - 1 - firstDayOfWeek + DaysPerWeek) % DaysPerWeek));
}

/// Week 1 is the week that holds this day of January.
int AnchorDayOf(FirstWeekRule rule)
{
    switch (rule) {
    case FirstWeekRule::ContainsFirstDay:
        return 1;
    case FirstWeekRule::FirstFourDayWeek:
        return 4;
    case FirstWeekRule::FirstFullWeek:
        return DaysPerWeek;
    }
    return 0;
}

} // namespace

int ExpandTwoDigitYear(int year)
{
    constexpr int FirstYearOfLastCentury = 69;
    if (year < FirstYearOfLastCentury)
        return year + 2000;
    return year < 100 ? year + 1900 : year;
}

int GetWeekdayIndex(TimeValue value)
{
    return value >= 0 ? DateOf(value).dayOfWeek() - 1 : 0;
}

int GetDayOfYear(TimeValue value)
{
    return DateOf(value).dayOfYear();
}

int GetDaysInMonth(TimeValue value)
{
    return DateOf(value).daysInMonth();
}

bool IsLeapYear(TimeValue value)
{
    return QDate::isLeapYear(SplitTimeValue(value).year);
}

int GetWeekOfYear(TimeValue value)
{
    const LocaleSettings& locale = TheLocaleSettings();
    const int anchorDay = AnchorDayOf(locale.firstWeekRule);
    if (anchorDay == 0)
        return 0;

    const QDate date = DateOf(value);
    for (int year = date.year() + 1;; --year) {
        const QDate firstWeek = StartOfWeek(QDate(year, 1, anchorDay), locale.firstDayOfWeek);
        if (firstWeek <= date)
            return static_cast<int>(firstWeek.daysTo(date) / DaysPerWeek) + 1;
    }
}

TimeRange GetMonthRange(TimeFields fields)
{
    fields.day = 1;
    const TimeValue first = MakeTimeValue(fields);
    ++fields.month;
    return {first, MakeTimeValue(fields) - 1};
}

TimeValue TruncateToDay(TimeValue value)
{
    const TimeFields fields = SplitTimeValue(value);
    return MakeTimeValue({.day = fields.day, .month = fields.month, .year = fields.year});
}
