#pragma once

#include <QString>

#include <cstdint>
#include <vector>

/// A colour as it is stored: 0x00BBGGRR.
using Color = std::uint32_t;

constexpr Color Rgb(int red, int green, int blue)
{
    return static_cast<Color>((red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16);
}

// clang-format off
constexpr int RedOf(Color color) { return static_cast<int>(color & 0xFF); }
constexpr int GreenOf(Color color) { return static_cast<int>(color >> 8 & 0xFF); }
constexpr int BlueOf(Color color) { return static_cast<int>(color >> 16 & 0xFF); }
// clang-format on

/// Each component plus its delta, kept within `minimum` and 255.
[[nodiscard]] Color AdjustColor(Color color, int red, int green, int blue, int minimum = 0);
inline constexpr int ColorVariantCount = 10000;
/// One of the shades from the base colour, which is the first, towards white.
Color ColorVariant(Color base, int index);
std::vector<Color> MakeColorVariants(Color base);
/// "#RRGGBB".
QString ColorToHtml(Color color);
