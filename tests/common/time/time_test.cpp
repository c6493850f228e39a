#include "common/time/calendar.h"
#include "common/time/locale_settings.h"
#include "common/time/time_text.h"
#include "common/time/time_zone.h"
#include "common/time/waits.h"
#include "support/test_clock.h"

#include <QDateTime>
#include <gtest/gtest.h>

#include <cmath>

namespace {

constexpr TimeValue ChristmasEve = 1735063509; // 24.12.2024 13:05:09

TimeValue At(int year, int month, int day, int hour = 0, int minute = 0, int second = 0)
{
    return MakeTimeValue({day, month, year, hour, minute, second});
}

TEST(TimeValue, IsTheWallClockPlusFiveHours)
{
    TimeFields fields{24, 12, 2024, 13, 5, 9, 0.25};
    EXPECT_EQ(MakeTimeValue(fields), ChristmasEve + 0.25);
    EXPECT_EQ(SplitTimeValue(ChristmasEve + 0.25), fields);
    fields.formatCode = 0;
    EXPECT_EQ(MakeTimeValue(fields), ChristmasEve);

    for (TimeValue value = 0; value < TimeValueLimit; value += 9'999'991) {
        const QDateTime expected = QDateTime::fromSecsSinceEpoch(static_cast<qint64>(value) - 18000, Qt::UTC);
        ASSERT_EQ(FormatDateTime(value), expected.toString("dd.MM.yyyy hh:mm:ss"));
        ASSERT_EQ(MakeTimeValue(SplitTimeValue(value)), value);
    }
}

TEST(TimeValue, CarriesFieldsOverAndRefusesImpossibleYears)
{
    EXPECT_EQ(At(2023, 13, 1), At(2024, 1, 1));
    EXPECT_EQ(At(2024, 3, 0), At(2024, 2, 29));
    EXPECT_EQ(At(2024, -1, 1, 25, -1), At(2023, 11, 2, 0, 59));
    for (const int year : {24, 1969, 3001, INT_MAX})
        EXPECT_EQ(At(year, 1, 1), InvalidTimeValue) << year;
}

TEST(TimeValue, SplitsAValueOutOfRangeAsNow)
{
    const TestClock clock(ChristmasEve);
    for (const double value : {-1.0, 4294967295.0, std::nan("")})
        EXPECT_EQ(MakeTimeValue(SplitTimeValue(value)), ChristmasEve);
}

TEST(TimeValue, ConvertsDurationsAndForeignTimes)
{
    const TimeValue span = RuntimeZoneOffset + 26 * 3600;
    EXPECT_EQ(FormatDateTime(span, TimeLayout::DateTime, MonthStyle::Name, TimeBase::ZeroBased), "01.00.0000 02:00:00");
    EXPECT_EQ(MakeTimeValue(SplitTimeValue(span, TimeBase::ZeroBased), TimeBase::ZeroBased), span);

    EXPECT_EQ(TimeValueToOleDate(At(2000, 1, 1, 18)), 36526.75);
    EXPECT_EQ(OleDateToTimeValue(TimeValueToOleDate(ChristmasEve)), ChristmasEve);
    EXPECT_EQ(OleDateToTimeValue(0), InvalidTimeValue);
    EXPECT_EQ(SystemTimeToTimeValue(QDateTime({2024, 12, 24}, {13, 5, 9, 250})), ChristmasEve + 0.25);
    EXPECT_EQ(TimeValueToDateTime(ChristmasEve + 0.123).time(), QTime(13, 5, 9, 123));
}

TEST(TimeText, FollowsLayoutOrderAndMonthNames)
{
    EXPECT_EQ(FormatDateTime(ChristmasEve + 0.9996, TimeLayout::Milliseconds), "24.12.2024 13:05:09.999");
    EXPECT_EQ(FormatDateTime(ChristmasEve + 0.25, TimeLayout::Seconds), "1735063509.2500");
    EXPECT_EQ(FormatDateTime(ChristmasEve, TimeLayout::Time), " 13:05:09");
    EXPECT_EQ(FormatDateTime(ChristmasEve, TimeLayout::MonthYear), "12.2024");

    TheLocaleSettings() = {.dateOrder = DateOrder::YearMonthDay, .dateSeparator = '-'};
    EXPECT_EQ(FormatDateTime(ChristmasEve), "2024-12-24 13:05:09");
    EXPECT_EQ(FormatDateTime(ChristmasEve, TimeLayout::MonthYear), "2024-12");

    TheLocaleSettings() = {.dateOrder = DateOrder::MonthDayYear, .dateSeparator = '/'};
    LoadMonthNames();
    EXPECT_EQ(FormatDateTime(ChristmasEve, TimeLayout::Date), "12/24/2024");
    SetMonthNamesEnabled(true);
    EXPECT_EQ(FormatDateTime(ChristmasEve, TimeLayout::Date), "Dec/24/2024");
    EXPECT_EQ(GetMonthText(12, MonthStyle::Number), "12");
    EXPECT_EQ(GetMonthText(13), "");
}

TEST(TimeText, ExpandsPlaceholdersWithTheClocksOwnMilliseconds)
{
    EXPECT_EQ(ExpandTimePlaceholders(ChristmasEve + 0.25, "$MS$M $Y2$Y $D$H$I$S $D$X"), "25012 242024 24130509 24$X");
    EXPECT_EQ(MaskTimePlaceholders("$MS$M $Y2$Y $D$H$I$S $D$X"), "????? ?????? ???????? ??$X");
    for (int milliseconds = 0; milliseconds < 1000; ++milliseconds)
        ASSERT_EQ(ExpandTimePlaceholders(ChristmasEve + milliseconds / 1000.0, "$MS").toInt(), milliseconds);
}

TEST(TimeText, ParsesFixedWidthFields)
{
    EXPECT_EQ(ParseDateTimeText(u"24.12.2024 13:05:09"), ChristmasEve);
    EXPECT_EQ(ParseDateTimeFields(u"24.12.24 13:05:09")->year, 24);
    EXPECT_EQ(ParseDateTimeText(u"24.12.24 13:05:09"), InvalidTimeValue);
    EXPECT_EQ(ParseDateTimeFields(u"01.00.00 02:00:00", {.elapsed = true}), (TimeFields{2, 1, 70, 2}));
    for (const QString bad : {"", "31.13.2024 00:00:00", "24.12.2100 00:00:00", "7.12.2024 13:05:09", "24.12.2024",
                              "24.12.2024 24:00:00", "24.12.2024 13:05:9"})
        EXPECT_EQ(ParseDateTimeText(bad), 0.0) << bad.toStdString();

    TheLocaleSettings().dateOrder = DateOrder::YearMonthDay;
    EXPECT_EQ(ParseDateTimeText(u"2024-12-24 13:05:09"), ChristmasEve);
    EXPECT_EQ(ParseDateTimeText(u"24.12.2024 13:05:09", {.dayMonthYear = true}), ChristmasEve);
}

TEST(TimeText, PrintsDurations)
{
    EXPECT_EQ(FormatElapsedTime(49 * 3600), "49:00:00");
    EXPECT_EQ(FormatElapsedTime(65.3, true), "0:01:05.300");
    EXPECT_EQ(FormatDuration(93784.9, true), "01days 02h:03m:04s");
    EXPECT_EQ(FormatDuration(93784), "26:03:04");
    EXPECT_EQ(FormatDuration(3661, true), "01:01:01");
}

TEST(Calendar, KnowsDaysMonthsAndYears)
{
    EXPECT_EQ(GetWeekdayIndex(ChristmasEve), 1);
    EXPECT_EQ(GetDayOfYear(ChristmasEve), 359);
    EXPECT_EQ(GetDaysInMonth(At(2100, 2, 1)), 28);
    EXPECT_TRUE(IsLeapYear(At(2000, 12, 31, 23)));
    EXPECT_EQ(TruncateToDay(ChristmasEve + 0.5), At(2024, 12, 24));
    EXPECT_EQ(GetMonthRange({17, 2, 2024}).last, At(2024, 2, 29, 23, 59, 59));
    EXPECT_EQ(GetMonthRange({17, 12, 2024}).first, At(2024, 12, 1));
    EXPECT_EQ(ExpandTwoDigitYear(68), 2068);
    EXPECT_EQ(ExpandTwoDigitYear(69), 1969);
    EXPECT_EQ(ExpandTwoDigitYear(100), 100);
}

TEST(Calendar, NumbersWeeksByTheLocalesRule)
{
    for (QDate date(2019, 12, 1); date.year() < 2028; date = date.addDays(1))
        ASSERT_EQ(GetWeekOfYear(At(date.year(), date.month(), date.day())), date.weekNumber());

    TheLocaleSettings() = {.firstDayOfWeek = 6, .firstWeekRule = FirstWeekRule::ContainsFirstDay};
    EXPECT_EQ(GetWeekOfYear(At(2021, 12, 25)), 52);
    EXPECT_EQ(GetWeekOfYear(At(2021, 12, 26)), 1);
    EXPECT_EQ(GetWeekOfYear(At(2022, 1, 2)), 2);

    TheLocaleSettings() = {.firstWeekRule = FirstWeekRule::FirstFullWeek};
    EXPECT_EQ(GetWeekOfYear(At(2025, 1, 5)), 53);
    EXPECT_EQ(GetWeekOfYear(At(2025, 1, 6)), 1);
}

TEST(TimeZone, ShiftsExactlyBetweenTheClockChanges)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    const auto shiftOf = [](TimeValue value, int sign) { return ApplyDaylightSavingShift(value, sign) - value; };
    EXPECT_EQ(shiftOf(At(2024, 3, 31, 1, 59, 59), -1), 0);
    EXPECT_EQ(shiftOf(At(2024, 3, 31, 3), -1), -3600);
    EXPECT_EQ(shiftOf(At(2024, 10, 27, 2, 59, 59), -1), -3600);
    EXPECT_EQ(shiftOf(At(2024, 10, 27, 3), -1), 0);
    EXPECT_EQ(shiftOf(At(2024, 3, 31, 2), +1), 3600);
    EXPECT_EQ(shiftOf(At(2024, 10, 27, 1, 59, 59), +1), 3600);
    EXPECT_EQ(shiftOf(At(2024, 10, 27, 2), +1), 0);
    EXPECT_EQ(shiftOf(99'999'999, -1), 0);
    EXPECT_EQ(GetStandardTimeChangeDay(2023), 29);

    ASSERT_TRUE(UseTimeZone("Australia/Sydney"));
    EXPECT_EQ(shiftOf(ChristmasEve, -1), -3600);
    EXPECT_EQ(shiftOf(At(2024, 7, 1), -1), 0);
    const TestClock clock(ChristmasEve);
    EXPECT_EQ(GetZoneOffset(), 10 * 3600);

    ASSERT_TRUE(UseTimeZone("Asia/Kolkata"));
    EXPECT_EQ(shiftOf(At(2024, 7, 1), -1), 0);
    EXPECT_FALSE(UseTimeZone("Nowhere/Town"));
    EXPECT_EQ(GetZoneOffset(), 19800);
}

TEST(TimeZone, ConvertsToAndFromUtc)
{
    constexpr double AutumnChange = 1729990800; // 27.10.2024 01:00 UTC
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    EXPECT_EQ(AddTimeZoneShift(AutumnChange - 0.5), At(2024, 10, 27, 2, 59, 59) + 0.5);
    EXPECT_EQ(AddTimeZoneShift(AutumnChange), At(2024, 10, 27, 2));
    EXPECT_EQ(RemoveTimeZoneShift(At(2024, 10, 27, 2, 30)), AutumnChange - 1800);
    EXPECT_EQ(RemoveTimeZoneShift(At(2024, 10, 27, 3)), AutumnChange + 3600);

    TestClock clock;
    for (const auto& [offset, standardHour] : {std::pair(7200, 1), std::pair(3600, 2)}) {
        clock.SetZoneOffset(offset);
        clock.Set(At(2024, 10, 27, 2, 30));
        EXPECT_EQ(GetStandardTime(), At(2024, 10, 27, standardHour, 30));
    }

    ASSERT_TRUE(UseTimeZone("America/New_York"));
    for (TimeValue value = At(2024, 3, 9); value < At(2024, 3, 12); value += 1800) {
        const bool skipped = value >= At(2024, 3, 10, 2) && value < At(2024, 3, 10, 3);
        ASSERT_EQ(AddTimeZoneShift(RemoveTimeZoneShift(value)), skipped ? value + 3600 : value);
    }
}

TEST(TimeZone, FollowsTheComputersWhileTheProgramRuns)
{
    TestClock clock;
    qputenv("TZ", "UTC");
    EXPECT_EQ(AddTimeZoneShift(0), RuntimeZoneOffset);
    EXPECT_EQ(GetStandardTimeChangeDay(2024), 0);
    qputenv("TZ", "Europe/Berlin");
    clock.Advance(2);
    EXPECT_EQ(AddTimeZoneShift(0), RuntimeZoneOffset + 3600);
    EXPECT_EQ(GetStandardTimeChangeDay(2024), 27);
}

TEST(Waits, FollowTheClock)
{
    TestClock clock(ChristmasEve + 0.05);
    EXPECT_EQ(GetClockSnapped(), ChristmasEve);
    WaitForNextSecond();
    EXPECT_EQ(MakeTimestampText(), "20241224130510");
    EXPECT_EQ(ComputeRelativeStartTime(true, 2, RelativeTimeUnit::Hours, 5), ChristmasEve + 1 - 7200);
    EXPECT_EQ(ComputeRelativeStartTime(false, 2, RelativeTimeUnit::Hours, 5), 5);

    const std::atomic<int> state = 1;
    const int sleeps = clock.SleepCount();
    EXPECT_TRUE(WaitForIntValue(state, 1, 10, 100));
    EXPECT_EQ(clock.SleepCount(), sleeps);
    EXPECT_FALSE(WaitWhileIntValue(state, 1, 0.95, 100));
    EXPECT_EQ(clock.SleepCount(), sleeps + 10);
}

} // namespace
