#include "common/numbers/axis_scale.h"

#include "common/time/time_text.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using F = AxisScaleFlag;

AxisScaleInfo Scaled(double minimum, double maximum, int divisions, int flags)
{
    AxisScaleInfo axis{minimum, maximum, divisions, flags, 2};
    ComputeAxisScale(axis);
    return axis;
}

TEST(AxisScale, ValueAxes)
{
    const struct {
        double minimum, maximum;
        int divisions, flags;
        double newMinimum, newMaximum, step;
        int newDivisions, exponent;
    } cases[] = {
        {0, 97, 10, 0, 0, 100, 10, 10, 0},
        {97, 0, 10, 0, 0, 100, 10, 10, 0},
        {0.13, 0.87, 5, 0, 0, 1, 0.2, 5, 0},
        {0, 123456, 10, 0, 0, 200000, 20000, 10, 3},
        {0, 5e-5, 5, 0, 0, 5e-5, 1e-5, 5, -3},
        {5, 104, 10, 0, 0, 200, 20, 10, 0},
        {5, 104, 10, F::NoWidening, 0, 100, 10, 10, 0},
        {5, 104, 10, F::KeepStart, 5, 105, 10, 10, 0},
        {0, 110, 10, F::NearestCount, 0, 110, 10, 11, 0},
        {0, 97, 10, F::ExactStep, 0, 97, 9.7, 10, 0},
        {-3, 9, 4, F::FixedDivisions, -3, 9, 3, 4, 0},
        {-3, 9, 4, F::UnitDivisions, -3, 9, 1, 12, 0},
        {0, 119.6, 10, F::IntegerStepsPlusOne, 0, 120, 4, 31, 0},
        {0, 0, 10, 0, 0, 1, 0.1, 10, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.minimum << ".." << c.maximum << " flags " << c.flags);
        const AxisScaleInfo axis = Scaled(c.minimum, c.maximum, c.divisions, c.flags);
        EXPECT_NEAR(axis.minimum, c.newMinimum, 1e-9);
        EXPECT_NEAR(axis.maximum, c.newMaximum, 1e-9);
        EXPECT_NEAR(axis.step, c.step, 1e-9);
        EXPECT_EQ(axis.divisions, c.newDivisions);
        EXPECT_EQ(axis.exponent, c.exponent);
    }
    EXPECT_DOUBLE_EQ(Scaled(0, 123456, 10, 0).groupStep, 40);
    for (const double wild : {std::nan(""), HUGE_VAL, 1e30})
        EXPECT_GT(Scaled(wild, wild, 0, 0).step, 0);
}

TEST(AxisScale, TimeAxes)
{
    constexpr TimeValue Start = 1735063509; // 24.12.2024 13:05:09
    using enum AxisTimeUnit;
    const struct {
        double span;
        int flags;
        const char* start;
        double step;
        int divisions;
        AxisTimeUnit unit;
    } cases[] = {
        {4, 0, "24.12.2024 13:05:09", 0.5, 10, BelowTenSeconds},
        {37, 0, "24.12.2024 13:05:05", 5, 10, SecondsAndMinutes},
        {37, F::FineSpans, "24.12.2024 13:05:08", 4, 10, SecondsAndMinutes},
        {600, F::KeepStart, "24.12.2024 13:05:09", 60, 10, UnroundedMinutes},
        {600, 0, "24.12.2024 13:04:00", 120, 10, SecondsAndMinutes},
        {37, F::KeepEnd, "24.12.2024 13:04:56", 5, 10, SecondsAndMinutes},
        {86400, F::NoWidening, "24.12.2024 12:00:00", 7200, 12, Hours},
        {604800, F::NoWidening, "24.12.2024 00:00:00", 86400, 7, Days},
        {4e6, 0, "21.12.2024 00:00:00", 432000, 10, SeveralDays},
        {9e8, 0, "24.12.2024 00:00:00", 31104000, 10, TenDaysOrMore},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.span << " flags " << c.flags);
        const AxisScaleInfo axis = Scaled(Start, Start + c.span, 5, F::Time | c.flags);
        EXPECT_EQ(FormatDateTime(axis.minimum), c.start);
        EXPECT_EQ(axis.step, c.step);
        EXPECT_EQ(axis.divisions, c.divisions);
        EXPECT_EQ(axis.maximum - axis.minimum, c.divisions * c.step);
        EXPECT_EQ(axis.timeUnit, c.unit);
    }
    EXPECT_EQ(Scaled(Start, Start + 9e8, 5, F::Time).tableIndex, 51);
    EXPECT_EQ(Scaled(Start, Start + 9e8, 5, F::Time | F::FineSpans).tableIndex, 74);
}

} // namespace
