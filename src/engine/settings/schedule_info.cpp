#include "engine/settings/schedule_info.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/time/calendar.h"
#include "common/time/clock.h"
#include "common/time/texts.h"
#include "engine/texts.h"

#include <QStringList>

#include <algorithm>
#include <climits>
#include <cmath>

namespace {

/// The clock has been corrected since by some seconds at most, and comes to that time again.
bool IsJustAhead(TimeValue time, TimeValue now)
{
    return time > now && time - now <= SecondsPerMinute;
}

/// The latest time that was planned for a daily, weekly or monthly entry, if every day were its day.
TimeValue LatestPoint(const ScheduleEntry& entry, TimeValue now)
{
    const TimeValue today = TruncateToDay(now) + entry.hour * SecondsPerHour + entry.minute * SecondsPerMinute;
    return today <= now ? today : today - SecondsPerDay;
}

bool IsPointDue(const ScheduleEntry& entry, TimeValue planned, TimeValue now, TimeValue watchedSince)
{
    // A long script may hold up the tests, and the beginning of summer time skips an hour.
    constexpr double LongestDelay = SecondsPerHour + SecondsPerMinute;
    const double sinceLastRun = planned - MakeTimeValue(entry.lastRun);
    if (now - planned >= SecondsPerMinute)
        return now - planned < LongestDelay && sinceLastRun > 0 && planned >= watchedSince;
    const bool clockWasSetBack = sinceLastRun <= -SecondsPerDay;
    return entry.runCount == 0 || sinceLastRun > 0 || clockWasSetBack;
}

bool Fires(const ScheduleEntry& entry, TimeValue now, const TimeFields& fields, TimeValue watchedSince)
{
    if (entry.kind == ScheduleKind::Hourly)
        return fields.hour != entry.lastRun.hour && !IsJustAhead(MakeTimeValue(entry.lastRun), now);
    const TimeValue planned = LatestPoint(entry, now);
    if (!IsPointDue(entry, planned, now, watchedSince))
        return false;
    switch (entry.kind) {
    case ScheduleKind::Daily:
        return true;
    case ScheduleKind::Weekly:
        return GetWeekdayIndex(planned) == entry.day;
    case ScheduleKind::Monthly:
        // A day that the month lacks is its last one.
        return SplitTimeValue(planned).day == std::min(entry.day + 1, GetDaysInMonth(planned));
    default:
        return false;
    }
}

double PeriodSeconds(ScheduleKind kind)
{
    constexpr int DaysPerLongMonth = 31;
    switch (kind) {
    case ScheduleKind::Hourly:
        return SecondsPerHour;
    case ScheduleKind::Daily:
        return SecondsPerDay;
    case ScheduleKind::Weekly:
        return DaysPerWeek * SecondsPerDay;
    case ScheduleKind::Monthly:
        return DaysPerLongMonth * SecondsPerDay;
    }
    return 0;
}

QString KindName(ScheduleKind kind)
{
    switch (kind) {
    case ScheduleKind::Hourly:
        return LoadResourceText(text::Hourly);
    case ScheduleKind::Daily:
        return LoadResourceText(text::Daily);
    case ScheduleKind::Weekly:
        return LoadResourceText(text::Weekly);
    case ScheduleKind::Monthly:
        return LoadResourceText(text::Monthly);
    }
    return {};
}

/// Without it, a clock that is set back, as at the end of summer time, would silence the interval for as long.
void KeepRhythmOfInterval(ScheduleInfo& schedule, TimeValue now)
{
    const double ahead = schedule.lastIntervalTime - now;
    if (ahead <= 0 || IsJustAhead(schedule.lastIntervalTime, now) || schedule.intervalSeconds <= 0)
        return;
    schedule.lastIntervalTime -= (std::floor(ahead / schedule.intervalSeconds) + 1) * schedule.intervalSeconds;
    // What was to be reported since the last run begins there, too.
    schedule.lastRun = std::min(schedule.lastRun, schedule.lastIntervalTime);
}

/// Of hours and intervals that nobody watched, the next one reports.
void PassOverUnwatched(ScheduleInfo& schedule, TimeValue now, const TimeFields& nowFields)
{
    for (ScheduleEntry& entry : schedule.entries) {
        if (entry.kind == ScheduleKind::Hourly && nowFields.minute > 0)
            entry.lastRun = nowFields;
    }
    const double elapsed = now - schedule.lastIntervalTime;
    if (schedule.intervalSeconds > 0 && elapsed >= schedule.intervalSeconds)
        schedule.lastIntervalTime += std::floor(elapsed / schedule.intervalSeconds) * schedule.intervalSeconds;
}

int FireFirstDueTrigger(ScheduleInfo& schedule, TimeValue now, const TimeFields& nowFields)
{
    if (!schedule.watchedSince)
        PassOverUnwatched(schedule, now, nowFields);
    schedule.watchedSince = std::min(schedule.watchedSince.value_or(now), now);
    for (int index = 0; index < ScheduleInfo::EntryCount; ++index) {
        ScheduleEntry& entry = schedule.entries[index];
        if (entry.enabled && Fires(entry, now, nowFields, *schedule.watchedSince)) {
            entry.lastRun = nowFields;
            ++entry.runCount;
            return index + 1;
        }
    }
    KeepRhythmOfInterval(schedule, now);
    if (!schedule.intervalOn || now - schedule.lastIntervalTime < schedule.intervalSeconds)
        return ScheduleInfo::NotDue;
    schedule.lastIntervalTime = now;
    return ScheduleInfo::IntervalDue;
}

} // namespace

ScheduleInfo::ScheduleInfo()
{
    Reset(GetLocalTimeSeconds());
}

void ScheduleInfo::Reset(TimeValue time, bool resetRuns)
{
    // Neither the dialog nor the file limits these numbers.
    const double seconds = 1.0 * days * SecondsPerDay + 1.0 * hours * SecondsPerHour + 1.0 * minutes * SecondsPerMinute;
    intervalSeconds = static_cast<int>(std::clamp<double>(seconds, 0, INT_MAX));
    if (!resetRuns)
        return;
    lastIntervalTime = previousRun = lastRun = time;
    watchedSince.reset();
    const TimeFields fields = SplitTimeValue(time);
    for (ScheduleEntry& entry : entries) {
        entry.lastRun = fields;
        entry.runCount = 0;
    }
}

int ScheduleInfo::IsDue(TimeValue now, const TimeFields& nowFields)
{
    const int trigger = FireFirstDueTrigger(*this, now, nowFields);
    if (trigger != NotDue) {
        previousRun = lastRun;
        // After the clock was set back, nothing would lie between the two runs.
        if (trigger != IntervalDue && previousRun > now && !IsJustAhead(previousRun, now))
            previousRun = now - PeriodSeconds(entries[trigger - 1].kind);
        lastRun = now;
    }
    return trigger;
}

bool ScheduleInfo::IsActive() const
{
    return intervalOn || std::ranges::any_of(entries, &ScheduleEntry::enabled);
}

QByteArray ScheduleInfo::Format() const
{
    QByteArray lines = FormatBytes("%d,%d,0,0,0,0\n", EntryCount, spare);
    for (const ScheduleEntry& entry : entries)
        lines +=
            FormatBytes("%d,%d,%d,%d,%d,0,0,0,0,0\n", entry.enabled, entry.kind, entry.day, entry.hour, entry.minute);
    return lines + FormatBytes("%d,%d,%d,%d,0,0,0\n", intervalOn, days, hours, minutes);
}

void ScheduleInfo::Parse(TextCursor& cursor)
{
    int count = 0;
    ScanNumbers(cursor.TakeLine(), count, spare);
    for (int index = 0; index < std::min(count, EntryCount); ++index) {
        ScheduleEntry& entry = entries[index];
        ScanNumbers(cursor.TakeLine(), entry.enabled, entry.kind, entry.day, entry.hour, entry.minute);
    }
    ScanNumbers(cursor.TakeLine(), intervalOn, days, hours, minutes);
}

QString ScheduleInfo::Describe() const
{
    QStringList parts;
    for (const ScheduleEntry& entry : entries) {
        if (entry.enabled)
            parts += KindName(entry.kind);
    }
    if (intervalOn)
        parts += ::Format("%s: %2d%s%2dh%2dm", text::ScheduleInterval, days, text::DurationDays, hours, minutes);
    return parts.join(';');
}

void ScheduleInfo::AssignKeepingRunState(const ScheduleInfo& other)
{
    const ScheduleInfo before = *this;
    *this = other;
    lastIntervalTime = before.lastIntervalTime;
    for (int index = 0; index < EntryCount; ++index)
        entries[index].lastRun = before.entries[index].lastRun;
}
