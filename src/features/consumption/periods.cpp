#include "features/consumption/periods.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "common/time/locale_settings.h"
#include "engine/project/scan/time_base.h"
#include "features/consumption/texts.h"

namespace {

constexpr int SecondsPerWeek = DaysPerWeek * SecondsPerDay;
constexpr int WeeksPerYear = 52;
constexpr int WeeksPerMonth = 5;
constexpr int DaysPerYear = 365;
constexpr int December = 12;

double UnitSeconds(RAUnit unit)
{
    return DurationToSeconds(1, static_cast<DurationUnit>(unit));
}

TimeValue DayOf(int year, int month = 1, int day = 1)
{
    return MakeTimeValue({.day = day, .month = month, .year = year});
}

/// The days around New Year that belong to a week of the other year count as week 53 or week 0 of their own.
int WeekWithinYear(TimeValue time)
{
    const int week = GetWeekOfYear(time);
    const int month = SplitTimeValue(time).month;
    return month == December && week == 1 ? WeeksPerYear + 1 : month == 1 && week >= WeeksPerYear ? 0 : week;
}

/// 0 when the unit does not suit the range.
double UnitsInRange(const ResourceAnalysisInfo& analysis, TimeValue time)
{
    using enum RAUnit;
    const RAUnit unit = analysis.unit;
    const auto divided = [unit](double seconds, RAUnit coarsest, RAUnit finest) {
        return unit >= coarsest && unit <= finest ? seconds / UnitSeconds(unit) : 0;
    };
    switch (analysis.range) {
    case RARange::Year:
        if (unit == Weeks)
            return GetWeekOfYear(DayOf(SplitTimeValue(time).year + 1) - 1);
        return unit == Months ? MonthsPerYear : unit == Days ? DaysPerYear + IsLeapYear(time) : 0;
    case RARange::Month:
        return unit == Weeks ? WeeksPerMonth : divided(GetDaysInMonth(time) * SecondsPerDay, Days, Hours);
    case RARange::Week:
        return divided(SecondsPerWeek, Days, Minutes);
    case RARange::Day:
        return divided(SecondsPerDay, Hours, Minutes);
    case RARange::Hour:
        return divided(SecondsPerHour, Minutes, Seconds);
    }
    return 0;
}

/// The whole units of the range that lie before the time.
double UnitsBefore(const ResourceAnalysisInfo& analysis, TimeValue time, const TimeFields& at)
{
    const int inHour = at.minute * SecondsPerMinute + at.second;
    const int inDay = at.hour * SecondsPerHour + inHour;
    const double unit = UnitSeconds(analysis.unit);
    switch (analysis.range) {
    case RARange::Year:
        return (analysis.unit == RAUnit::Months  ? at.month
                : analysis.unit == RAUnit::Weeks ? WeekWithinYear(time)
                                                 : GetDayOfYear(time)) -
               1;
    case RARange::Month:
        return analysis.unit == RAUnit::Weeks ? (at.day - 1.0) / DaysPerWeek
                                              : std::floor(((at.day - 1) * SecondsPerDay + inDay) / unit);
    case RARange::Week:
        return std::floor((GetWeekdayIndex(time) * SecondsPerDay + inDay) / unit);
    case RARange::Day:
        return std::floor(inDay / unit);
    case RARange::Hour:
        return std::floor(inHour / unit);
    }
    return 0;
}

/// The days of a week are divided by whole numbers only.
double UnitsPerBar(const ResourceAnalysisInfo& analysis)
{
    const bool whole = analysis.range == RARange::Week && analysis.unit == RAUnit::Days;
    return whole ? std::trunc(analysis.interval) : analysis.interval;
}

/// The next time at which a bar can begin.
TimeValue NextPeriodStart(RAUnit unit, TimeValue time)
{
    if (unit == RAUnit::Months) {
        const TimeFields at = SplitTimeValue(time);
        return DayOf(at.year, at.month + 1);
    }
    const double step = std::min<double>(UnitSeconds(unit), SecondsPerDay);
    return (std::floor((time - RuntimeZoneOffset) / step) + 1) * step + RuntimeZoneOffset;
}

TimeValue StartOfWeek(TimeValue time)
{
    const int days = (GetWeekdayIndex(time) - TheLocaleSettings().firstDayOfWeek + DaysPerWeek) % DaysPerWeek;
    return TruncateToDay(time) - days * SecondsPerDay;
}

TimeValue StartOfNumberedWeek(int year, int week)
{
    const TimeValue newYear = DayOf(year);
    return StartOfWeek(newYear) + (static_cast<double>(week) - WeekWithinYear(newYear)) * SecondsPerWeek;
}

TimeValue StartOfRange(RARange range, TimeValue time)
{
    const TimeFields at = SplitTimeValue(time);
    switch (range) {
    case RARange::Year:
        return DayOf(at.year);
    case RARange::Month:
        return DayOf(at.year, at.month);
    case RARange::Week:
        return StartOfWeek(time);
    case RARange::Day:
        return TruncateToDay(time);
    default:
        return TruncateToDay(time) + at.hour * SecondsPerHour;
    }
}

QString TitleOf(RARange range, TimeRange times)
{
    const auto date = [](TimeValue time) { return FormatDateTime(time, TimeLayout::Date); };
    const auto minute = [](TimeValue time) { return FormatDateTime(time, TimeLayout::Time).trimmed().chopped(3); };
    switch (range) {
    case RARange::Year:
        return QString::number(SplitTimeValue(times.first).year);
    case RARange::Month:
        return FormatDateTime(times.first, TimeLayout::MonthYear);
    case RARange::Week:
        return Format("%s - %s (%s%d)", date(times.first), date(times.last), text::CalendarWeek,
                      GetWeekOfYear(times.first));
    case RARange::Day:
        return date(times.first);
    default:
        return Format("%s %s - %s", date(times.first), minute(times.first), minute(times.last));
    }
}

} // namespace

double BarSeconds(const ResourceAnalysisInfo& analysis)
{
    return DurationToSeconds(static_cast<float>(analysis.interval), static_cast<DurationUnit>(analysis.unit));
}

int CountPeriods(const ResourceAnalysisInfo& analysis, TimeValue time)
{
    const double units = UnitsInRange(analysis, time);
    if (units == 0 || !std::isfinite(analysis.interval) || analysis.interval < 1)
        return 0;
    const bool weeksOfYear = analysis.range == RARange::Year && analysis.unit == RAUnit::Weeks;
    const double roundedUp = units + analysis.interval - 1;
    return static_cast<int>((weeksOfYear ? std::max<double>(roundedUp, WeeksPerYear) : roundedUp) / analysis.interval);
}

RAPeriod ComputeRAPeriod(const ResourceAnalysisInfo& analysis, TimeValue time)
{
    const TimeValue start = std::floor(StartOfRange(analysis.range, time));
    const TimeRange range{start, StepRange(analysis.range, start, 1) - 1};
    return {range, TitleOf(analysis.range, range)};
}

TimeValue StepRange(RARange range, TimeValue start, int steps)
{
    if (range == RARange::Year || range == RARange::Month) {
        TimeFields at = SplitTimeValue(start);
        (range == RARange::Year ? at.year : at.month) += steps;
        return MakeTimeValue(at);
    }
    return start + steps * (range == RARange::Week  ? SecondsPerWeek
                            : range == RARange::Day ? SecondsPerDay
                                                    : SecondsPerHour);
}

QString MakePeriodKey(const ResourceAnalysisInfo& analysis, TimeValue time)
{
    const TimeFields at = SplitTimeValue(time);
    const int count = CountPeriods(analysis, time);
    const int index = count == 0 ? 0
                                 : std::clamp(static_cast<int>(UnitsBefore(analysis, time, at) / UnitsPerBar(analysis)),
                                              0, count - 1);
    switch (analysis.range) {
    case RARange::Year:
        return Format("%d_%d", index, at.year);
    case RARange::Month:
        return Format("%d_%d_%d", index, at.year, at.month);
    case RARange::Week:
        return Format("%d_%d_%d", index, at.year, WeekWithinYear(time));
    case RARange::Day:
        return Format("%d_%d_%d_%d", index, at.year, at.month, at.day);
    default:
        return Format("%d_%d_%d_%d_%d", index, at.year, at.month, at.day, at.hour);
    }
}

TimeValue StartOfKey(const ResourceAnalysisInfo& analysis, const QString& key)
{
    std::uint16_t index = 0, year = 0, monthOrWeek = 1, day = 1, hour = 0;
    NumberScanner(key.toLatin1()).ReadList('_', index, year, monthOrWeek, day, hour);
    const double units = std::clamp(index * UnitsPerBar(analysis), 0.0, double{SecondsPerWeek});
    const double offset = units * UnitSeconds(analysis.unit);
    if (analysis.range == RARange::Week) {
        // The bars count from Monday, whichever day begins the week.
        const double fromWeekStart = offset + (DaysPerWeek - TheLocaleSettings().firstDayOfWeek) * SecondsPerDay;
        return StartOfNumberedWeek(year, monthOrWeek) + std::fmod(fromWeekStart, SecondsPerWeek);
    }
    if (analysis.range == RARange::Year && analysis.unit == RAUnit::Weeks)
        return StartOfNumberedWeek(year, 1) + offset;
    if (analysis.unit == RAUnit::Months)
        return DayOf(year, 1 + static_cast<int>(units));
    return DayOf(year, monthOrWeek, day) + hour * SecondsPerHour + offset;
}

std::vector<RABar> ListBars(const ResourceAnalysisInfo& analysis, TimeRange range)
{
    std::vector<RABar> bars;
    for (TimeValue time = range.first; time >= 0 && time <= range.last && time < TimeValueLimit;
         time = NextPeriodStart(analysis.unit, time)) {
        if (QString key = MakePeriodKey(analysis, time); bars.empty() || bars.back().key != key)
            bars.push_back({std::move(key), time});
    }
    return bars;
}

double SecondsToNextRun(const ResourceAnalysisInfo& analysis)
{
    constexpr int RunsPerBar = 100;
    return std::max<double>(SecondsPerMinute, BarSeconds(analysis) / RunsPerBar);
}

void ScheduleNextRun(const ResourceAnalysisInfo& analysis)
{
    analysis.state->nextRunTime = GetLocalTimeSeconds() + SecondsToNextRun(analysis);
}
