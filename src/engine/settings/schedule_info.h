#pragma once

#include "common/time/time_value.h"

#include <QByteArray>
#include <QString>

#include <array>
#include <optional>

class TextCursor;

enum class ScheduleKind : int {
    Hourly = 0,
    Daily = 1,
    Weekly = 2,
    Monthly = 3,
};

/// A fixed point in time of a schedule.
struct ScheduleEntry {
    bool enabled = false;
    ScheduleKind kind = ScheduleKind::Daily;
    int day = 0; ///< weekly: 0 Monday to 6 Sunday; monthly: the day of the month minus 1
    int hour = 0;
    int minute = 0;

    TimeFields lastRun;
    int runCount = 0; ///< firings since the last reset
};

/// When an automatic action is due: up to three fixed points, and an interval counted from the last reset.
/// A plain value that belongs to the thread of its owner.
struct ScheduleInfo {
    static constexpr int EntryCount = 3;
    static constexpr int NotDue = 0;
    static constexpr int IntervalDue = EntryCount + 1;

    int spare = 0; ///< only carried through the text form
    std::array<ScheduleEntry, EntryCount> entries;
    bool intervalOn = false;
    int days = 0;
    int hours = 0;
    int minutes = 1;

    int intervalSeconds = 0; ///< follows days, hours and minutes only at Reset
    TimeValue lastIntervalTime = 0;
    TimeValue previousRun = 0;
    TimeValue lastRun = 0;
    std::optional<TimeValue> watchedSince; ///< the first test after a reset, which makes up for no earlier point

    /// Reset to the current time.
    ScheduleInfo();

    /// Recomputes the interval; with `resetRuns` every trigger also counts from `time` again.
    void Reset(TimeValue time, bool resetRuns = true);

    /// NotDue, the number 1 to 3 of the entry that fired, or IntervalDue. Notes the firing. Call it at least once a
    /// minute.
    int IsDue(TimeValue now, const TimeFields& nowFields);
    int IsDue(TimeValue now) { return IsDue(now, SplitTimeValue(now)); }

    bool IsActive() const;

    /// The five lines that stand in the owner's file. The run state is not among them.
    QByteArray Format() const;
    /// Reads those lines and moves the cursor past them.
    void Parse(TextCursor& cursor);

    /// A label such as "daily;Interval:  1days 2h30m".
    QString Describe() const;

    /// Takes everything but the entries' last runs and the last interval time.
    void AssignKeepingRunState(const ScheduleInfo& other);
};
