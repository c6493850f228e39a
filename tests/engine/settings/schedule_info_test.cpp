#include "engine/settings/schedule_info.h"

#include "common/files/text_cursor.h"

#include <gtest/gtest.h>

namespace {

TimeValue At(int month, int day, int hour, int minute)
{
    return MakeTimeValue({.day = day, .month = month, .year = 2024, .hour = hour, .minute = minute});
}

/// Tests twice a minute from 5 February (a Monday) 08:00 until `end`.
std::vector<TimeValue> Firings(ScheduleKind kind, int day, TimeValue end)
{
    ScheduleInfo schedule;
    schedule.entries[1] = {true, kind, day, 8, 30, {}, 0};
    schedule.Reset(At(2, 5, 8, 0));
    std::vector<TimeValue> firings;
    for (TimeValue now = At(2, 5, 8, 0); now < end; now += 30) {
        if (schedule.IsDue(now) == 2)
            firings.push_back(now);
    }
    return firings;
}

TEST(Schedule, FixedPointsFireOnce)
{
    EXPECT_EQ(Firings(ScheduleKind::Hourly, 0, At(2, 5, 10, 59)), (std::vector{At(2, 5, 9, 0), At(2, 5, 10, 0)}));
    EXPECT_EQ(Firings(ScheduleKind::Daily, 0, At(2, 7, 0, 0)), (std::vector{At(2, 5, 8, 30), At(2, 6, 8, 30)}));
    EXPECT_EQ(Firings(ScheduleKind::Weekly, 2, At(2, 20, 0, 0)), (std::vector{At(2, 7, 8, 30), At(2, 14, 8, 30)}));
    EXPECT_EQ(Firings(ScheduleKind::Monthly, 30, At(5, 2, 0, 0)),
              (std::vector{At(2, 29, 8, 30), At(3, 31, 8, 30), At(4, 30, 8, 30)}));
}

TEST(Schedule, APointThatNoTestSawFiresWithinTheHour)
{
    struct Case {
        ScheduleEntry entry;
        std::vector<std::pair<TimeValue, TimeValue>> silences;
        std::vector<TimeValue> firings;
    };
    // Summer time begins on 31 March, a Sunday.
    const std::pair skipped(At(3, 31, 2, 0), At(3, 31, 3, 0));
    for (const Case& each :
         std::vector<Case>{{{true, ScheduleKind::Daily, 0, 2, 30, {}, 0},
                            {skipped},
                            {At(3, 30, 2, 30), At(3, 31, 3, 0), At(4, 1, 2, 30)}},
                           {{true, ScheduleKind::Daily, 0, 23, 59, {}, 0},
                            {{At(3, 30, 23, 58), At(3, 31, 0, 3)}, {At(3, 31, 23, 50), At(4, 1, 1, 1)}},
                            {At(3, 31, 0, 3)}},
                           {{true, ScheduleKind::Weekly, 6, 2, 0, {}, 0}, {skipped}, {At(3, 31, 3, 0)}},
                           {{true, ScheduleKind::Monthly, 30, 23, 59, {}, 0},
                            {{At(3, 31, 23, 50), At(4, 1, 0, 10)}},
                            {At(4, 1, 0, 10)}}}) {
        ScheduleInfo schedule;
        schedule.entries[0] = each.entry;
        schedule.Reset(At(3, 30, 1, 0));
        std::vector<TimeValue> firings;
        for (TimeValue now = At(3, 30, 1, 0); now < At(4, 1, 12, 0); now += 30) {
            const bool isSilent = std::ranges::any_of(
                each.silences, [now](const auto& silence) { return now >= silence.first && now < silence.second; });
            if (!isSilent && schedule.IsDue(now) != ScheduleInfo::NotDue)
                firings.push_back(now);
        }
        EXPECT_EQ(firings, each.firings);
    }
}

TEST(Schedule, ARecordingThatBeginsAgainMakesUpForNoPoint)
{
    ScheduleInfo schedule;
    schedule.entries[0] = {true, ScheduleKind::Daily, 0, 14, 0, {}, 0};
    schedule.Reset(At(2, 5, 8, 0));
    EXPECT_EQ(schedule.IsDue(At(2, 5, 14, 0)), 1);
    for (const int day : {5, 6}) {
        // Each recording counts from the start of the measurement.
        schedule.Reset(At(2, 5, 8, 0));
        for (const int minute : {10, 11})
            EXPECT_EQ(schedule.IsDue(At(2, day, 14, minute)), ScheduleInfo::NotDue) << day;
    }
    EXPECT_EQ(schedule.IsDue(At(2, 7, 14, 0)), 1);

    schedule.entries[0].kind = ScheduleKind::Hourly;
    schedule.Reset(At(2, 8, 8, 0));
    EXPECT_EQ(schedule.IsDue(At(2, 8, 13, 10)), ScheduleInfo::NotDue) << "it has waited for its start until now";
    EXPECT_EQ(schedule.IsDue(At(2, 8, 14, 0)), 1);
}

TEST(Schedule, AClockSetBackByDaysSilencesNoPoint)
{
    ScheduleInfo schedule;
    schedule.entries[0] = {true, ScheduleKind::Daily, 0, 8, 30, {}, 0};
    schedule.Reset(At(2, 4, 8, 30));
    for (const int day : {5, 6, 1, 2}) {
        const TimeValue now = At(2, day, 8, 30);
        EXPECT_EQ(schedule.IsDue(now), 1) << day;
        EXPECT_EQ(schedule.previousRun, now - SecondsPerDay) << "else a printout would be empty";
    }
}

TEST(Schedule, TriggersThatCoincideTakeTurns)
{
    ScheduleInfo schedule;
    schedule.entries[0] = schedule.entries[2] = {true, ScheduleKind::Daily, 0, 8, 1, {}, 0};
    schedule.intervalOn = true;
    const TimeValue start = At(2, 5, 8, 0);
    schedule.Reset(start);
    std::vector<int> results;
    for (const int seconds : {59, 60, 61, 62, 121, 122})
        results.push_back(schedule.IsDue(start + seconds));
    EXPECT_EQ(results, (std::vector{0, 1, 3, 4, 0, 4}));
    EXPECT_EQ(schedule.previousRun, start + 62);
}

TEST(Schedule, IntervalGoesOnWhenTheClockIsSetBack)
{
    ScheduleInfo schedule;
    schedule.intervalOn = true;
    schedule.minutes = 15;
    schedule.Reset(At(10, 27, 2, 0));
    std::vector<TimeValue> firings;
    for (int minute = 1; minute <= 120; ++minute) {
        const TimeValue now = At(10, 27, 2, minute % 60); // 3 o'clock is 2 o'clock again
        if (schedule.IsDue(now) == ScheduleInfo::IntervalDue) {
            firings.push_back(now);
            EXPECT_EQ(now - schedule.previousRun, 15 * 60);
        }
    }
    std::vector<TimeValue> expected;
    for (const int minute : {15, 30, 45, 0, 15, 30, 45, 0})
        expected.push_back(At(10, 27, 2, minute));
    EXPECT_EQ(firings, expected);
}

TEST(Schedule, ACorrectionOfTheClockBySecondsRepeatsNothing)
{
    for (const bool byInterval : {false, true}) {
        ScheduleInfo schedule;
        schedule.entries[0].enabled = !byInterval;
        schedule.entries[0].kind = ScheduleKind::Hourly;
        schedule.intervalOn = byInterval;
        schedule.minutes = 30;
        schedule.Reset(At(2, 5, 8, 30));
        std::vector<int> firings;
        for (const int second : {-1, 0, 1, -2, -1, 0, 1, 2, 3600}) {
            if (schedule.IsDue(At(2, 5, 9, 0) + second) != ScheduleInfo::NotDue)
                firings.push_back(second);
        }
        EXPECT_EQ(firings, (std::vector{0, 3600})) << byInterval;
    }
}

TEST(Schedule, TextForms)
{
    ScheduleInfo schedule;
    EXPECT_FALSE(schedule.IsActive());
    EXPECT_EQ(schedule.Format(), "3,0,0,0,0,0\n" + QByteArray("0,1,0,0,0,0,0,0,0,0\n").repeated(3) + "0,0,0,1,0,0,0\n");

    const QByteArray text = "1,0\r\n1,1,0,8,30\r\n1,1,2,30\r\nnext";
    TextCursor cursor(text);
    schedule.Parse(cursor);
    EXPECT_EQ(cursor.TakeLine(), "next");
    EXPECT_EQ(schedule.Describe(), "daily;Interval:  1days 2h30m");
}

} // namespace
