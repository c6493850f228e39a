#pragma once

// Small numeric functions. Any thread.

#include <cmath>
#include <cstdint>
#include <limits>
#include <span>

/// Values closer than this count as equal.
inline constexpr double Tolerance = 1e-7;
/// Bounds every parsed and printed value.
inline constexpr double LargestFloat = std::numeric_limits<float>::max();

// clang-format off
inline bool IsNearlyEqual(double a, double b) { return std::fabs(a - b) < Tolerance; }
inline bool IsNearlyEqualFloat(float a, float b) { return IsNearlyEqual(a, b); }
inline double IntegerPart(double value) { return std::trunc(value); }
[[nodiscard]] inline double SnapToZero(double value) { return std::fabs(value) < Tolerance ? 0.0 : value; }
// clang-format on

double FractionPart(double value);
/// The next integer when the value lies just below it.
[[nodiscard]] double SnapUpToInteger(double value);

/// Truncates toward zero, stopping at the limits of the type; not-a-number gives 0. A plain cast is undefined there.
int TruncateToInt(double value);
std::int64_t TruncateToInt64(double value);

/// False when the value had to be set to a float limit, or is too small for a float and was set to 0.
bool ClampToFloatRange(double& value);
/// 12345 gives 4 and 0.05 gives -2; within -15 to 15, and 0 outside the float range.
int DecimalExponent(double value);
double PowerOfTen(double exponent);
/// With float precision outside 0 to 5.
double PowerOfTenInt(int exponent);

/// A signed little-endian 24-bit mantissa and a signed decimal exponent.
double DecodeScaledInt24(std::span<const std::uint8_t, 4> bytes);
