#include "common/numbers/numeric.h"

namespace {

template <typename Integer>
Integer Truncate(double value)
{
    using Limits = std::numeric_limits<Integer>;
    if (value >= static_cast<double>(Limits::max()))
        return Limits::max();
    if (value <= static_cast<double>(Limits::min()))
        return Limits::min();
    return std::isnan(value) ? 0 : static_cast<Integer>(value);
}

} // namespace

double FractionPart(double value)
{
    double whole = 0;
    return std::modf(value, &whole);
}

double SnapUpToInteger(double value)
{
    return std::ceil(value) - value < Tolerance ? std::ceil(value) : value;
}

int TruncateToInt(double value)
{
    return Truncate<int>(value);
}

std::int64_t TruncateToInt64(double value)
{
    return Truncate<std::int64_t>(value);
}

bool ClampToFloatRange(double& value)
{
    if (std::fabs(value) >= LargestFloat)
        value = std::copysign(LargestFloat, value);
    else if (std::fabs(value) <= std::numeric_limits<float>::min())
        value = 0;
    else
        return true;
    return false;
}

int DecimalExponent(double value)
{
    constexpr int Limit = 15;
    if (!ClampToFloatRange(value))
        return 0;

    int exponent = 0;
    for (value = std::fabs(value); value >= 10 && exponent < Limit; value /= 10)
        ++exponent;
    for (; value < 1 && exponent > -Limit; value *= 10)
        --exponent;
    return exponent;
}

double PowerOfTen(double exponent)
{
    return std::pow(10.0, exponent);
}

double PowerOfTenInt(int exponent)
{
    return static_cast<float>(PowerOfTen(exponent));
}

double DecodeScaledInt24(std::span<const std::uint8_t, 4> bytes)
{
    const int mantissa = static_cast<std::int8_t>(bytes[2]) * 0x10000 + bytes[1] * 0x100 + bytes[0];
    return mantissa * PowerOfTen(static_cast<std::int8_t>(bytes[3]));
}
