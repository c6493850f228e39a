#pragma once

// Between the wall clock, which a TimeValue counts, and standard time or UTC. Any thread.

#include "common/time/time_value.h"

#include <QByteArray>

/// Goes by the computer's time zone, also when that is changed later, as all functions below do from the start.
void InitTimeZone();
/// Uses the named zone ("Europe/Berlin") in place of the computer's. False, and no change, for an unknown name.
bool UseTimeZone(const QByteArray& ianaName);

/// Seconds by which the zone's standard time lies east of UTC at present.
int GetZoneOffset();

/// In the southern hemisphere the end precedes the start. All is 0 in a year without daylight saving.
struct DaylightSavingPeriod {
    TimeValue start = 0; ///< what the clock shows as it is put forward
    TimeValue end = 0;   ///< what the clock shows as it is put back
    int bias = 0;        ///< seconds by which it is put forward
};

/// The period of the value's calendar year.
DaylightSavingPeriod ComputeDaylightSavingPeriod(TimeValue value);
/// Day of the month on which daylight saving ends; 0 in a year without it.
int GetStandardTimeChangeDay(int year);

/// Sign -1 turns wall-clock time into standard time, +1 the reverse. Values below 1e8 are durations and stay.
[[nodiscard]] TimeValue ApplyDaylightSavingShift(TimeValue value, int sign);
/// The program clock in standard time, right in both passes through the hour that it repeats.
TimeValue GetStandardTime();

/// To seconds since 1970 UTC. The hour that the clock repeats counts as daylight-saving time.
[[nodiscard]] double RemoveTimeZoneShift(TimeValue value);
/// In the hour that the clock repeats as daylight saving ends: how much later it shows the value again. Else 0.
[[nodiscard]] int SecondsToRepeatedTime(TimeValue value);
/// From seconds since 1970 UTC.
[[nodiscard]] TimeValue AddTimeZoneShift(double utcSeconds);
