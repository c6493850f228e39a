#include "common/numbers/whole_value.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using F = ValueFormat;

TEST(ValueFormat, FormatsEveryForm)
{
    const struct {
        double value;
        int width, precision, flags;
        std::string_view expected;
    } cases[] = {
        {5e-8, 10, 2, 0, "      0"},
        {5e-8, 10, 0, 0, "         0"},
        {-5e-8, 10, 2, F::DecimalColumn, "    0     "},
        {0, 10, 2, F::LeftAligned, "0.00"},
        {0, 10, 2, F::LeftAligned | F::Compact, "0"},
        {0, 4, 2, F::LeftFilled, "0   "},
        {12.5, 10, 3, 0, "    12.500"},
        {12.5, 10, 3, F::LeftAligned, "12.500"},
        {12.5, 10, 3, F::LeftAligned | F::Compact, "12.5"},
        {12.5, 10, 3, F::Compact, "    12.5"},
        {12.5, 10, 3, F::Compact | F::RightAligned, "      12.5"},
        {100, 5, 0, F::Compact, "  100"},
        {12.5, 10, 3, F::LeftFilled, "12.5      "},
        {1.2399, 10, 2, F::DecimalColumn, "    1.23  "},
        {100.004, 10, 2, F::DecimalColumn, "  100     "},
        {12345.6, 6, 0, F::DecimalColumn, " 12346"},
        {-1234.5678, 7, 4, 0, "-1234.6"},
        {12345.678, 3, 6, F::RightAligned, " 12345.68"},
        {1234567, 10, 2, 0, "    1.23E6"},
        {1234567, 8, 4, 0, "  1.23E6"},
        {0.00002, 10, 2, 0, "  20.00E-6"},
        {2e6, 10, 2, F::LeftAligned | F::Compact, "2E6"},
        {1234567, 12, 1, F::NoExponent, "   1234567.0"},
        {1500, 8, 2, F::Exponent3, "  1.50E3"},
        {0.02, 10, 0, F::Exponent6, "  20000E-6"},
        {3.5e38, 8, 2, F::RightAligned, "    +INF"},
        {-INFINITY, 8, 2, 0, "-INF"},
        {NAN, 8, 2, 0, "  NAN"},
        {12.5, 10, 2, F::PointAtColumn(3), " 12.50"},
        {12.5, 6, 2, F::PointAtColumn(5), "   12.50"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FormatMeasurementValue(c.value, c.width, c.precision, c.flags).View(), c.expected) << c.value;
}

TEST(ValueFormat, ReportsTheDecimalsThatFitted)
{
    EXPECT_EQ(FormatMeasurementValue(-1234.5678, 7, 4).usedPrecision, 1);
    EXPECT_LE(FormatMeasurementValue(-3e38, INT_MAX, INT_MAX, F::NoExponent).size, ValueText::Capacity);
}

TEST(ValueFormat, WhatLeavesTheProgramKeepsAllDigitsOfLargeValues)
{
    const struct {
        double value;
        unsigned status;
        int precision, flags;
        std::string_view expected;
    } cases[] = {
        {123456789, 0, 0, F::LeftAligned, "123456789"},
        {-123456.78, 0, 2, 0, "-123456.78"},
        {1234567.891, 0, 3, F::AutomaticExponent | F::LeftAligned, "1234567.891"},
        {2e6, 0, 2, F::Exponent3 | F::LeftAligned, "2000E3"},
        {2e-5, 0, 2, F::LeftAligned, "20.00E-6"},
        {2e6, 4, 2, 0, "  -----  "},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FormatWholeValue(c.value, c.status, 8, c.precision, c.flags).View(), c.expected) << c.value;
}

TEST(ValueFormat, PlainNumbersShowTheSameDigitsOfTinyValues)
{
    EXPECT_EQ(FormatMeasurementValueString(2.345e-6, 20, 3, ValueFormat::LeftAligned), "2.345E-6");
    EXPECT_EQ(QString::number(2.345e-6, 'f', DecimalsWithoutExponent(2.345e-6, 3, 0)), "0.000002345");
    EXPECT_EQ(DecimalsWithoutExponent(2.345e-6, 3, ValueFormat::NoExponent), 3);
    for (const double value : {0.0, 1e-9, 0.0004, -25.0})
        EXPECT_EQ(DecimalsWithoutExponent(value, 3, 0), 3) << value;
}

TEST(ValueFormat, PrintsTheStatusOfTheLowFourBits)
{
    const char* const texts[] = {"1.50", "*****", "**OFL**", "**UFL**", "  -----  ", " *MMM* ", "-SKIP-", "*****"};
    for (unsigned status = 0; status < std::size(texts); ++status) {
        const ValueText text = FormatValueOrStatus(1.5, 0x20 | status, 8, 2, F::LeftAligned);
        EXPECT_EQ(text.View(), texts[status]);
        EXPECT_EQ(text.isValue, status == 0);
        EXPECT_EQ(text.usedPrecision, status == 0 ? 2 : 0);
    }
}

} // namespace
