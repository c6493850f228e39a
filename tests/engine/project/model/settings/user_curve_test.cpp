#include "engine/project/model/settings/user_curve.h"

#include "common/time/time_zone.h"

#include <gtest/gtest.h>

namespace {

constexpr double Hour = 3600;
constexpr double Day = 24 * Hour;
constexpr double MondayMidnight = 1734912000 + 18000; // 23 December 2024

std::vector<UserCurveInfo> Read(const QByteArray& text)
{
    std::vector<UserCurveInfo> curves;
    ReadUserCurvesText(text, curves);
    return curves;
}

const QByteArray Block = "#~USERCURVES:\n1,0,0,0,0\n"
                         "-1,1,0,1,4,0,16711680,2,7,0,0\nAbk\xFChlen\n"
                         "2,0,0,0\n5.000000,2.500000,0,0,0,0\n60.000000,-1.000000,1,0,0,0\n"
                         "0,0,0,0\n0,0,0,0\n0,0,0,0\n0,0,0,0\n0,0,0,0\n"
                         "1,0,0,0\n10.000000,0.000000,0,0,0,0\n";

} // namespace

TEST(UserCurve, TextBlockIsWrittenAndAppendedWhenRead)
{
    UserCurveInfo curve;
    curve.name = "Abkühlen";
    curve.repeat = true;
    curve.showInTrend = true;
    curve.scalingChannel = 4;
    curve.timeReference = CurveTimeReference::Weekly;
    curve.tables[0] = {{5, 2.5f, true}, {60, -1, false}};
    curve.tables[6] = {{}};
    EXPECT_EQ(WriteUserCurvesText({curve}), Block);
    EXPECT_EQ(WriteUserCurvesText({}), "#~USERCURVES:\n0,0,0,0,0\n");

    std::vector<UserCurveInfo> curves(1);
    ReadUserCurvesText(Block, curves);
    EXPECT_EQ(curves, (std::vector{UserCurveInfo{}, curve}));
    EXPECT_EQ(Read(WriteUserCurvesText(curves)), curves);
}

TEST(UserCurve, OlderLayoutHasNoCountLines)
{
    const auto curves = Read("#~USERCURVES:\r\n2\r\n2,0,1,0,1,0,255,0,0\r\nOld\r\n1,10,0\r\n2,20,1\r\n"
                             "0,0,0,0,1,0,255,0,1\r\nEmpty\r\n");
    ASSERT_EQ(curves.size(), 2u);
    EXPECT_EQ(curves[0].tables[0], (std::vector<UserCurvePointInfo>{{1, 10, true}, {2, 20, false}}));
    EXPECT_EQ(curves[1].name, "Empty");
}

TEST(UserCurve, DamagedBlockGivesWhatIsThere)
{
    for (qsizetype length = 0; length < Block.size(); ++length)
        EXPECT_LE(Read(Block.left(length)).size(), 1u);

    const auto inflated = Read("K:\n2000000000\n-1,0,0,0,1,0,0,0,2000000000\nA\n2000000000\n1,1,0\n#~NEXT:\n5,5,0\n");
    ASSERT_EQ(inflated.size(), 1u);
    EXPECT_EQ(inflated[0].PointCount(), 1);

    const auto nineTables =
        Read("K:\n2\n-1,0,0,0,1,0,0,2,9\nA\n" + QByteArray("1\n1,1,0\n").repeated(9) + "-1,0,0,0,1,0,0,0,1\nB\n0\n");
    ASSERT_EQ(nineTables.size(), 2u);
    EXPECT_EQ(nineTables[0].PointCount(), 7);
    EXPECT_EQ(nineTables[1].name, "B");
}

TEST(UserCurve, RelativeCurveRunsThroughItsSegments)
{
    UserCurveInfo curve;
    EXPECT_FALSE(EvaluateUserCurve(curve, 0, 0));
    curve.tables[0] = {{10, 0}, {20, 100}};
    const struct {
        bool repeat;
        bool interpolation;
        double elapsed;
        double expected;
    } cases[] = {
        {false, false, 9, 0}, {false, false, 10, 100}, {false, true, -5, 0},
        {false, true, 5, 50}, {false, true, 20, 100},  {false, true, 999, 100},
        {true, true, 25, 25}, {true, true, 3005, 50},  {true, false, 30, 0},
    };
    for (const auto& each : cases) {
        curve.repeat = each.repeat;
        curve.interpolation = each.interpolation;
        EXPECT_EQ(EvaluateUserCurve(curve, 500 + each.elapsed, 500), each.expected) << each.elapsed;
    }

    curve.tables[0] = {{0, 1}, {0, 2}};
    EXPECT_EQ(EvaluateUserCurve(curve, 7, 0), 2);
}

TEST(UserCurve, SummerTimeDoesNotShiftARelativeCurve)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    UserCurveInfo curve;
    curve.interpolation = true;
    curve.tables[0] = {{10 * Hour, 0}, {0, 10}};
    const auto at = [&](int month, double from, double to) {
        const TimeValue day = MakeTimeValue({.day = month == 3 ? 31 : 27, .month = month, .year = 2024});
        return EvaluateUserCurve(curve, day + to * Hour, day + from * Hour);
    };
    EXPECT_EQ(at(3, 0, 1), 1);
    EXPECT_EQ(at(3, 0, 4), 3);
    EXPECT_EQ(at(10, 0, 4), 5);
    EXPECT_EQ(at(10, 4, 6), 2);
}

TEST(UserCurve, DailyAndWeeklyCurvesWrapAround)
{
    UserCurveInfo curve;
    const auto at = [&](int day, double hour) {
        return EvaluateUserCurve(curve, MondayMidnight + day * Day + hour * Hour, 0).value();
    };
    curve.timeReference = CurveTimeReference::Daily;
    curve.tables[0] = {{6 * Hour, 10}, {18 * Hour, 22}};
    curve.tables[2] = {{18 * Hour, 70}};
    EXPECT_EQ(std::tuple(at(2, 5), at(2, 6), at(2, 23)), std::tuple(22, 10, 22));
    curve.interpolation = true;
    EXPECT_EQ(std::tuple(at(2, 3), at(2, 9), at(2, 21)), std::tuple(13, 13, 19));

    curve.timeReference = CurveTimeReference::Weekly;
    EXPECT_EQ(at(1, 18), 46);
    EXPECT_EQ(at(5, 0), 40);
    curve.interpolation = false;
    EXPECT_EQ(std::tuple(at(0, 5), at(2, 10), at(6, 12)), std::tuple(70, 22, 70));
    curve.tables[0].clear();
    EXPECT_EQ(at(2, 1), 70);
}
