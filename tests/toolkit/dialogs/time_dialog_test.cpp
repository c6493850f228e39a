#include "common/time/locale_settings.h"
#include "support/test_clock.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/dialog_mark.h"
#include "toolkit/dialogs/time_dialog.h"

#include <gtest/gtest.h>

namespace {

enum Id {
    IdStartHour = 2553,
    IdEndHour = 2573,
    IdLastMonth = 2740,
    IdThisWeek = 2877,
    IdLastWeek = 2880,
    IdTotalMonth = 3659,
    IdToday = 3997,
    IdYesterday = 3998,
    IdThisMonth = 3999,
};

TimeValue At(int year, int month, int day, int hour = 0)
{
    return MakeTimeValue({.day = day, .month = month, .year = year, .hour = hour});
}

TEST(TimeDialog, QuickButtonsChooseWholeDaysWeeksAndMonths)
{
    constexpr int Monday = 0, Sunday = 6;
    const TimeValue sunday = At(2024, 3, 31, 15);
    const struct {
        int button;
        TimeValue now;
        int firstDayOfWeek;
        TimeValue start, after;
    } cases[] = {
        {IdToday, sunday, Monday, At(2024, 3, 31), At(2024, 4, 1)},
        {IdYesterday, sunday, Monday, At(2024, 3, 30), At(2024, 3, 31)},
        {IdThisWeek, sunday, Monday, At(2024, 3, 25), At(2024, 4, 1)},
        {IdThisWeek, sunday, Sunday, At(2024, 3, 31), At(2024, 4, 7)},
        {IdLastWeek, sunday, Monday, At(2024, 3, 18), At(2024, 3, 25)},
        {IdThisMonth, At(2023, 12, 15, 9), Monday, At(2023, 12, 1), At(2024, 1, 1)},
        {IdLastMonth, sunday, Monday, At(2024, 2, 1), At(2024, 3, 1)},
        {IdLastMonth, At(2024, 1, 9), Monday, At(2023, 12, 1), At(2024, 1, 1)},
        {IdTotalMonth, sunday, Monday, At(2020, 6, 1), At(2020, 7, 1)},
    };
    for (const auto& expected : cases) {
        for (const bool exclusive : {false, true}) {
            const TestClock clock(expected.now);
            TheLocaleSettings().firstDayOfWeek = expected.firstDayOfWeek;
            TimeDialogOptions options;
            options.flags.Assign(TimeDialogFlag::ExclusiveEnd, exclusive);
            TimeValue start = At(2020, 6, 10, 8), end = At(2020, 8, 1);
            DialogDriver user;
            user.OnMessage({}, expected.button);
            ASSERT_TRUE(RunTimeDialog(start, end, options));
            EXPECT_EQ(std::pair(start, end), std::pair(expected.start, expected.after - (exclusive ? 0 : 1)))
                << expected.button;
        }
    }
}

TEST(TimeDialog, AcceptedUnchangedItKeepsOrDropsWhatTheOptionsSay)
{
    const TimeValue day = At(2024, 3, 1), eight = At(2024, 3, 1, 8), nine = At(2024, 3, 1, 9);
    const TimeValue duration = RuntimeZoneOffset + 40 * SecondsPerDay + 5;
    const struct {
        TimeDialogOptions options;
        TimeRange given, result;
    } cases[] = {
        {{.type = TimeDialogType::Milliseconds}, {eight + 0.1, nine + 0.75}, {eight + 0.1, nine + 0.75}},
        {{}, {eight + 0.25, nine + 0.75}, {eight, nine + 0.75}},
        {{.flags = TimeDialogFlag::DateOnly}, {eight, nine}, {day, nine}},
        {{.flags = TimeDialogFlag::SinglePoint}, {nine, eight}, {nine, eight}},
        {{.flags = TimeDialogFlag::RaiseEnd}, {nine, eight}, {nine, nine}},
        {{.relative = true}, {RuntimeZoneOffset, duration}, {RuntimeZoneOffset, duration}},
        {{.type = TimeDialogType::PlainSeconds}, {5, 12.5}, {0, 12.5}},
    };
    for (const auto& expected : cases) {
        TimeRange range = expected.given;
        DialogDriver user;
        user.OnMessage({}, IdOk);
        ASSERT_TRUE(RunTimeDialog(range.first, range.last, expected.options));
        EXPECT_EQ(range.first, expected.result.first);
        EXPECT_EQ(range.last, expected.result.last);
    }
}

TEST(TimeDialog, CancelAfterTheOrderErrorLeavesTheCallersSpanAlone)
{
    DialogMark mark(At(2024, 3, 1, 8), At(2024, 3, 1, 9));
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, DialogMark::IdChangeSpan);
        EXPECT_EQ(TextOf(dialog, DialogMark::IdSpan), "01.03.2024 08:00:00 - 01.03.2024 09:00:00");
        Click(dialog, DialogMark::IdChangeSpan);
        EXPECT_EQ(TextOf(dialog, DialogMark::IdSpan), "01.03.2024 08:00:00 - 01.03.2024 11:00:00");
        Click(dialog, DialogMark::IdUnmark);
        Click(dialog, IdOk);
    });
    user.OnDialog([](QWidget& dialog) {
        Type(dialog, IdStartHour, "10");
        Click(dialog, IdOk);
        EXPECT_EQ(TextOf(dialog, IdStartHour), "10");
        Click(dialog, IdCancel);
    });
    user.OnMessage("Start time must be lower than end time!").OnDialog([](QWidget& dialog) {
        Type(dialog, IdEndHour, "11");
        Click(dialog, IdOk);
    });
    EXPECT_EQ(mark.DoModal(), IdOk);
    EXPECT_EQ(mark.choice, DialogMark::Choice::Unmark);
}

} // namespace
