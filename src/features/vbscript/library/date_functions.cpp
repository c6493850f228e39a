#include "features/vbscript/library/library.h"
#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/dates.h"
#include "features/vbscript/values/locale.h"

#include "common/time/clock.h"

#include <cmath>

namespace vbs {

namespace {

constexpr int MonthsPerQuarter = 3;

enum class Interval {
    Year,
    Quarter,
    Month,
    DayOfYear,
    Day,
    Weekday,
    Week,
    Hour,
    Minute,
    Second
};

Interval IntervalOf(const Value& value)
{
    static const QStringList names{"yyyy", "q", "m", "y", "d", "w", "ww", "h", "n", "s"};
    const qsizetype index = names.indexOf(ToText(value).toLower());
    Require(index >= 0);
    return static_cast<Interval>(index);
}

/// 0 for the intervals of fixed length.
int MonthsOf(Interval interval)
{
    return interval == Interval::Year      ? MonthsPerYear
           : interval == Interval::Quarter ? MonthsPerQuarter
                                           : interval == Interval::Month;
}

int SecondsOf(Interval interval)
{
    switch (interval) {
    case Interval::Second:
        return 1;
    case Interval::Minute:
        return SecondsPerMinute;
    case Interval::Hour:
        return SecondsPerHour;
    case Interval::Week:
        return DaysPerWeek * SecondsPerDay;
    default:
        return SecondsPerDay;
    }
}

QDateTime TimeOf(const Value& value)
{
    return SplitDate(ToDate(value));
}

QDateTime Now()
{
    return TimeValueToDateTime(std::floor(GetLocalTimeSeconds()));
}

/// As Qt counts: 1 is Monday. Scripts count from Sunday, and 0 is the locale's.
int FirstDayOfWeek(Arguments a, std::size_t index, int preset = 1)
{
    const int day = LongOr(a, index, preset);
    Require(day >= 0 && day <= DaysPerWeek);
    return day == 0 ? CurrentLocale().settings.firstDayOfWeek + 1 : day == 1 ? Qt::Sunday : day - 1;
}

QDate StartOfWeek(QDate date, int firstDay)
{
    return date.addDays(-((date.dayOfWeek() - firstDay + DaysPerWeek) % DaysPerWeek));
}

int WeekdayOf(QDate date, int firstDay)
{
    return static_cast<int>(StartOfWeek(date, firstDay).daysTo(date)) + 1;
}

int WeekOfYear(QDate date, int firstDay, int choice)
{
    constexpr FirstWeekRule Rules[] = {FirstWeekRule::ContainsFirstDay, FirstWeekRule::FirstFourDayWeek,
                                       FirstWeekRule::FirstFullWeek};
    Require(choice >= 0 && choice <= std::ssize(Rules));
    const FirstWeekRule rule = choice == 0 ? CurrentLocale().settings.firstWeekRule : Rules[choice - 1];
    const int dayInFirstWeek = rule == FirstWeekRule::ContainsFirstDay   ? 1
                               : rule == FirstWeekRule::FirstFourDayWeek ? 4
                                                                         : 7;
    const auto firstWeek = [&](int year) { return StartOfWeek(QDate(year, 1, dayInFirstWeek), firstDay); };
    if (rule == FirstWeekRule::FirstFourDayWeek && date >= firstWeek(date.year() + 1))
        return 1;
    const QDate start = firstWeek(date < firstWeek(date.year()) ? date.year() - 1 : date.year());
    return static_cast<int>(start.daysTo(date) / DaysPerWeek) + 1;
}

int PartOf(const QDateTime& time, Interval interval, Arguments a)
{
    const QDate date = time.date();
    switch (interval) {
    case Interval::Year:
        return date.year();
    case Interval::Quarter:
        return (date.month() - 1) / MonthsPerQuarter + 1;
    case Interval::Month:
        return date.month();
    case Interval::DayOfYear:
        return date.dayOfYear();
    case Interval::Day:
        return date.day();
    case Interval::Weekday:
        return WeekdayOf(date, FirstDayOfWeek(a, 1));
    case Interval::Week:
        return WeekOfYear(date, FirstDayOfWeek(a, 1), LongOr(a, 2, 1));
    case Interval::Hour:
        return time.time().hour();
    case Interval::Minute:
        return time.time().minute();
    default:
        return time.time().second();
    }
}

/// The arguments are the date, the first day of the week and the first week of the year.
Value Part(Interval interval, Arguments a)
{
    return a[0].Is(Type::Null) ? a[0] : static_cast<std::int16_t>(PartOf(TimeOf(a[0]), interval, a));
}

template <Interval interval>
Value Part(Arguments a)
{
    return Part(interval, a);
}

Value DateAdd(Arguments a)
{
    constexpr double MostMonths = 10000.0 * MonthsPerYear;
    constexpr double MostSeconds = MostMonths * 31 * SecondsPerDay;
    if (a[2].Is(Type::Null))
        return a[2];
    const Interval interval = IntervalOf(a[0]);
    const double count = std::trunc(ToDouble(a[1]));
    const double months = count * MonthsOf(interval);
    const double seconds = MonthsOf(interval) == 0 ? count * SecondsOf(interval) : 0;
    Require(std::abs(months) < MostMonths && std::abs(seconds) < MostSeconds);
    return Value::Date(
        JoinDate(TimeOf(a[2]).addMonths(static_cast<int>(months)).addSecs(static_cast<qint64>(seconds))));
}

/// Counts the boundaries that lie between the two dates.
Value DateDiff(Arguments a)
{
    if (a[1].Is(Type::Null) || a[2].Is(Type::Null))
        return Value::Null();
    const Interval interval = IntervalOf(a[0]);
    const auto ordinal = [&](const QDateTime& time) -> qint64 {
        const QDate date = time.date();
        if (const int months = MonthsOf(interval))
            return (date.year() * MonthsPerYear + date.month() - 1) / months;
        if (interval == Interval::Week)
            return StartOfWeek(date, FirstDayOfWeek(a, 3)).toJulianDay() / DaysPerWeek;
        return (date.toJulianDay() * SecondsPerDay + QTime(0, 0).secsTo(time.time())) / SecondsOf(interval);
    };
    const qint64 count = ordinal(TimeOf(a[2])) - ordinal(TimeOf(a[1]));
    return ToLong(static_cast<double>(interval == Interval::Weekday ? count / DaysPerWeek : count));
}

Value DateSerial(Arguments a)
{
    const QDate newYear(WidenYear(ToInteger(a[0])), 1, 1);
    return Value::Date(JoinDate(newYear.addMonths(ToInteger(a[1]) - 1).addDays(ToInteger(a[2]) - 1)));
}

Value TimeSerial(Arguments a)
{
    const int seconds = ToInteger(a[0]) * SecondsPerHour + ToInteger(a[1]) * SecondsPerMinute + ToInteger(a[2]);
    return Value::Date(static_cast<double>(seconds) / SecondsPerDay);
}

QLocale::FormatType NameFormat(Arguments a)
{
    return BooleanOr(a, 1, false) ? QLocale::ShortFormat : QLocale::LongFormat;
}

Value MonthName(Arguments a)
{
    const int month = ToLong(a[0]);
    Require(month >= 1 && month <= MonthsPerYear);
    return CurrentLocale().names.standaloneMonthName(month, NameFormat(a));
}

Value WeekdayName(Arguments a)
{
    const int day = ToLong(a[0]);
    Require(day >= 1 && day <= DaysPerWeek);
    return CurrentLocale().names.standaloneDayName((day + FirstDayOfWeek(a, 2, 0) - 2) % DaysPerWeek + 1,
                                                   NameFormat(a));
}

Value FormatDateTime(Arguments a)
{
    enum {
        General,
        LongDate,
        ShortDate,
        LongTime,
        ShortTime
    };
    const QDateTime time = TimeOf(a[0]);
    switch (LongOr(a, 1, General)) {
    case General:
        return DateText(JoinDate(time));
    case LongDate:
        return CurrentLocale().names.toString(time.date());
    case ShortDate:
        return ShortDateText(time.date());
    case LongTime:
        return LongTimeText(time.time());
    case ShortTime:
        return time.toString("HH:mm").replace(':', CurrentLocale().settings.timeSeparator);
    default:
        Raise(Fault::InvalidArgument);
    }
}

Value Timer(Arguments)
{
    return TimeValueToDateTime(GetLocalTimeSeconds()).time().msecsSinceStartOfDay() / 1000.0f;
}

constexpr Function Functions[] = {
    {"CDate", 1, 1, [](Arguments a) { return Value::Date(ToDate(a[0])); }},
    {"Now", 0, 0, [](Arguments) { return Value::Date(JoinDate(Now())); }},
    {"Date", 0, 0, [](Arguments) { return Value::Date(JoinDate(Now().date())); }},
    {"Time", 0, 0, [](Arguments) { return Value::Date(JoinDate(DayZero(), Now().time())); }},
    {"Timer", 0, 0, Timer},
    {"DateValue", 1, 1, [](Arguments a) { return Value::Date(JoinDate(TimeOf(a[0]).date())); }},
    {"TimeValue", 1, 1, [](Arguments a) { return Value::Date(JoinDate(DayZero(), TimeOf(a[0]).time())); }},
    {"DateSerial", 3, 3, DateSerial},
    {"TimeSerial", 3, 3, TimeSerial},
    {"Year", 1, 1, Part<Interval::Year>},
    {"Month", 1, 1, Part<Interval::Month>},
    {"Day", 1, 1, Part<Interval::Day>},
    {"Weekday", 1, 2, Part<Interval::Weekday>},
    {"Hour", 1, 1, Part<Interval::Hour>},
    {"Minute", 1, 1, Part<Interval::Minute>},
    {"Second", 1, 1, Part<Interval::Second>},
    {"DatePart", 2, 4, [](Arguments a) { return Part(IntervalOf(a[0]), a.subspan(1)); }},
    {"DateAdd", 3, 3, DateAdd},
    {"DateDiff", 3, 5, DateDiff},
    {"MonthName", 1, 2, MonthName},
    {"WeekdayName", 1, 3, WeekdayName},
    {"FormatDateTime", 1, 2, FormatDateTime},
};

} // namespace

std::span<const Function> DateFunctions()
{
    return Functions;
}

} // namespace vbs
