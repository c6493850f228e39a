#include "common/time/time_value.h"

#include "common/numbers/numeric.h"
#include "common/time/clock.h"

#include <QDateTime>

#include <chrono>

namespace {

constexpr int EpochYear = 1970;
constexpr int LastYear = 3000;
constexpr double OleDaysAtEpoch = 25569;
constexpr int MillisecondsPerSecond = 1000;

std::int64_t FloorDivide(std::int64_t value, std::int64_t divisor)
{
    return value / divisor - (value % divisor < 0 ? 1 : 0);
}

} // namespace

TimeFields SplitTimeValue(TimeValue value, TimeBase base)
{
    using namespace std::chrono;
    if (!(value >= 0 && value < TimeValueLimit))
        value = GetLocalTimeSeconds();

    const std::int64_t whole = TruncateToInt64(value);
    const std::int64_t dayNumber = FloorDivide(whole - RuntimeZoneOffset, SecondsPerDay);
    const auto secondOfDay = static_cast<int>(whole - RuntimeZoneOffset - dayNumber * SecondsPerDay);
    const year_month_day date{sys_days{days{dayNumber}}};

    TimeFields fields;
    fields.year = static_cast<int>(date.year());
    fields.month = static_cast<int>(static_cast<unsigned>(date.month()));
    fields.day = static_cast<int>(static_cast<unsigned>(date.day()));
    fields.hour = secondOfDay / SecondsPerHour;
    fields.minute = secondOfDay % SecondsPerHour / SecondsPerMinute;
    fields.second = secondOfDay % SecondsPerMinute;
    fields.fraction = value - static_cast<double>(whole);
    if (base == TimeBase::ZeroBased) {
        fields.day -= 1;
        fields.month -= 1;
        fields.year -= EpochYear;
    }
    return fields;
}

TimeValue MakeTimeValue(const TimeFields& fields, TimeBase base)
{
    using namespace std::chrono;
    const bool zeroBased = base == TimeBase::ZeroBased;
    const std::int64_t monthIndex = std::int64_t{fields.month} - (zeroBased ? 0 : 1);
    const std::int64_t dayIndex = std::int64_t{fields.day} - (zeroBased ? 0 : 1);
    const std::int64_t carriedYears = FloorDivide(monthIndex, MonthsPerYear);
    const std::int64_t fullYear = fields.year + carriedYears + (zeroBased ? EpochYear : 0);
    // The values below RuntimeZoneOffset split into the last evening of 1969 and must come back.
    if (fullYear < EpochYear - 1 || fullYear > LastYear)
        return InvalidTimeValue;

    const auto monthNumber = static_cast<unsigned>(monthIndex - carriedYears * MonthsPerYear + 1);
    const sys_days monthStart{year{static_cast<int>(fullYear)} / month{monthNumber} / 1};
    const std::int64_t whole = (monthStart.time_since_epoch().count() + dayIndex) * SecondsPerDay +
                               std::int64_t{fields.hour} * SecondsPerHour +
                               std::int64_t{fields.minute} * SecondsPerMinute + fields.second + RuntimeZoneOffset;
    if (whole < 0)
        return InvalidTimeValue;
    return static_cast<double>(whole) + (fields.formatCode == TimeFields::WithFraction ? fields.fraction : 0.0);
}

TimeValue OleDateToTimeValue(double oleDate)
{
    const TimeValue value = std::round((oleDate - OleDaysAtEpoch) * SecondsPerDay) + RuntimeZoneOffset;
    return value >= 0 && value <= MakeTimeValue({.year = LastYear}) ? value : InvalidTimeValue;
}

double TimeValueToOleDate(TimeValue value)
{
    TimeFields fields = SplitTimeValue(value);
    fields.fraction = std::trunc(fields.fraction * MillisecondsPerSecond) / MillisecondsPerSecond;
    return (MakeTimeValue(fields) - RuntimeZoneOffset) / SecondsPerDay + OleDaysAtEpoch;
}

TimeValue SystemTimeToTimeValue(const QDateTime& time)
{
    const QDate date = time.date();
    const QTime clock = time.time();
    return MakeTimeValue({date.day(), date.month(), date.year(), clock.hour(), clock.minute(), clock.second(),
                          static_cast<double>(clock.msec()) / MillisecondsPerSecond});
}

QDateTime TimeValueToDateTime(TimeValue value)
{
    const double seconds = MakeTimeValue(SplitTimeValue(value)) - RuntimeZoneOffset;
    return QDateTime::fromMSecsSinceEpoch(std::llround(seconds * MillisecondsPerSecond), Qt::UTC);
}
