#include "common/time/time_zone.h"

#include "common/numbers/numeric.h"
#include "common/time/clock.h"

#include <QDateTime>
#include <QTimeZone>

#include <map>
#include <mutex>

namespace {

/// Smaller values are durations, not dates.
constexpr TimeValue FirstShiftedValue = 1e8;
/// Keeps a wild value within the dates that Qt can hold.
constexpr double LargestSeconds = 1e11;

QDateTime UtcTime(double seconds)
{
    return QDateTime::fromSecsSinceEpoch(TruncateToInt64(std::floor(std::clamp(seconds, 0.0, LargestSeconds))),
                                         Qt::UTC);
}

class Zone {
public:
    void Use(const QTimeZone& zone)
    {
        const std::scoped_lock lock(m_mutex);
        m_isGiven = true;
        Take(zone);
    }

    void UseComputers()
    {
        const std::scoped_lock lock(m_mutex);
        m_isGiven = false;
        Take(QTimeZone::systemTimeZone());
    }

    int OffsetAt(double utcSeconds)
    {
        const std::scoped_lock lock(m_mutex);
        FollowComputer();
        return m_zone.offsetFromUtc(UtcTime(utcSeconds));
    }

    DaylightSavingPeriod PeriodOf(int year)
    {
        const std::scoped_lock lock(m_mutex);
        FollowComputer();
        const auto [entry, isNew] = m_periods.try_emplace(year);
        if (isNew)
            entry->second = FindPeriod(year);
        return entry->second;
    }

private:
    void Take(const QTimeZone& zone)
    {
        m_zone = zone;
        m_id = QTimeZone::systemTimeZoneId();
        m_periods.clear();
    }

    /// The program clock, too, shows a zone that is set while the program runs.
    void FollowComputer()
    {
        const double now = GetPerformanceSeconds();
        if (m_isGiven || std::abs(now - m_lookedAt) < SecondsBetweenLooks)
            return;
        m_lookedAt = now;
        if (QTimeZone::systemTimeZoneId() != m_id)
            Take(QTimeZone::systemTimeZone());
    }

    /// Goes by the direction of the clock changes, since some zones call their winter time the deviating one.
    DaylightSavingPeriod FindPeriod(int year) const
    {
        DaylightSavingPeriod period;
        const QDateTime newYear(QDate(year, 1, 1), QTime(0, 0), Qt::UTC);
        for (const auto& change : m_zone.transitions(newYear, newYear.addYears(1).addSecs(-1))) {
            const int before = m_zone.offsetFromUtc(change.atUtc.addSecs(-1));
            const auto clock = static_cast<TimeValue>(change.atUtc.toSecsSinceEpoch() + before + RuntimeZoneOffset);
            if (change.offsetFromUtc > before) {
                period.start = clock;
                period.bias = change.offsetFromUtc - before;
            } else if (change.offsetFromUtc < before) {
                period.end = clock;
            }
        }
        return period.start != 0 && period.end != 0 ? period : DaylightSavingPeriod{};
    }

    static constexpr double SecondsBetweenLooks = 1;

    std::mutex m_mutex;
    bool m_isGiven = false;
    QByteArray m_id = QTimeZone::systemTimeZoneId(); ///< of the computer's when the zone was taken
    double m_lookedAt = 0;                           ///< on the steady clock
    QTimeZone m_zone = QTimeZone::systemTimeZone();
    std::map<int, DaylightSavingPeriod> m_periods;
};

Zone& TheZone()
{
    static Zone zone;
    return zone;
}

/// The offset of standard time around the moment.
int StandardOffsetAt(double utcSeconds)
{
    const DaylightSavingPeriod period = ComputeDaylightSavingPeriod(utcSeconds + RuntimeZoneOffset);
    if (period.bias == 0)
        return TheZone().OffsetAt(utcSeconds);
    return TheZone().OffsetAt(period.start - RuntimeZoneOffset - SecondsPerDay);
}

} // namespace

void InitTimeZone()
{
    TheZone().UseComputers();
}

bool UseTimeZone(const QByteArray& ianaName)
{
    const QTimeZone zone(ianaName);
    if (zone.isValid())
        TheZone().Use(zone);
    return zone.isValid();
}

int GetZoneOffset()
{
    return StandardOffsetAt(RemoveTimeZoneShift(GetLocalTimeSeconds()));
}

DaylightSavingPeriod ComputeDaylightSavingPeriod(TimeValue value)
{
    return TheZone().PeriodOf(SplitTimeValue(value).year);
}

int GetStandardTimeChangeDay(int year)
{
    const DaylightSavingPeriod period = TheZone().PeriodOf(year);
    return period.bias != 0 ? SplitTimeValue(period.end).day : 0;
}

TimeValue ApplyDaylightSavingShift(TimeValue value, int sign)
{
    if (!(value >= FirstShiftedValue))
        return value;

    const DaylightSavingPeriod period = ComputeDaylightSavingPeriod(value);
    // A value that is to be put forward is in standard time, in which the period ends earlier by the bias.
    const TimeValue end = sign > 0 ? period.end - period.bias : period.end;
    const bool inside =
        period.start < end ? value >= period.start && value < end : value >= period.start || value < end;
    return inside ? value + sign * period.bias : value;
}

TimeValue GetStandardTime()
{
    const TimeValue now = GetLocalTimeSeconds();
    const double offset = now - RuntimeZoneOffset - GetTimeSecondsUtc();
    const bool isSecondPass = SecondsToRepeatedTime(now) != 0 && std::abs(offset - GetZoneOffset()) < SecondsPerMinute;
    return isSecondPass ? now : ApplyDaylightSavingShift(now, -1);
}

double RemoveTimeZoneShift(TimeValue value)
{
    if (std::isnan(value))
        return value;

    // A day either way lies beyond every zone's offset, and so on either side of a clock change near the value.
    const double clock = value - RuntimeZoneOffset;
    const int before = TheZone().OffsetAt(clock - SecondsPerDay);
    const int after = TheZone().OffsetAt(clock + SecondsPerDay);
    const bool changeHasPassed =
        before != after && TheZone().OffsetAt(clock - before) != before && TheZone().OffsetAt(clock - after) == after;
    return clock - (changeHasPassed ? after : before);
}

int SecondsToRepeatedTime(TimeValue value)
{
    const DaylightSavingPeriod period = ComputeDaylightSavingPeriod(value);
    return value >= period.end - period.bias && value < period.end ? period.bias : 0;
}

TimeValue AddTimeZoneShift(double utcSeconds)
{
    if (std::isnan(utcSeconds))
        return GetLocalTimeSeconds();
    return utcSeconds + TheZone().OffsetAt(utcSeconds) + RuntimeZoneOffset;
}
