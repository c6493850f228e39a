#include "common/numbers/whole_value.h"

#include <cmath>

ValueText FormatWholeValue(double value, unsigned status, int width, int precision, int flags)
{
    constexpr double LeastWithExponent = 100000;
    constexpr int WidestValue = 100;
    constexpr int Exponents =
        ValueFormat::Exponent3 | ValueFormat::Exponent6 | ValueFormat::Exponent9 | ValueFormat::Exponent12;
    if (IsStatusValid(status) && std::fabs(value) >= LeastWithExponent && (flags & Exponents) == 0)
        return FormatMeasurementValue(value, WidestValue, precision,
                                      ValueFormat::LeftAligned | ValueFormat::NoExponent);
    return FormatValueOrStatus(value, status, width, precision, flags);
}
