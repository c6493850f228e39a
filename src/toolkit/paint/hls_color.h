#pragma once

#include "common/geometry/color.h"

#include <cstdint>

// Colour arithmetic in hue, luminance and saturation. Any thread.

struct Hls {
    std::uint8_t hue = 0; ///< 0 to 255 for 0 to 360 degrees.
    std::uint8_t luminance = 0;
    std::uint8_t saturation = 0;

    bool operator==(const Hls&) const = default;
};

Hls RgbToHls(Color color);
Color HlsToRgb(Hls hls);

/// Moves luminance and saturation by a percentage, -100 to 100, of the way to their minimum or maximum.
Color TransformHls(Color color, int luminancePercent, int saturationPercent);

/// How well two colours can be told apart by their brightness: from 1 for equal ones to 21 for black and white.
double ContrastRatio(Color first, Color second);
/// The colour itself, or the lightest shade of it that has this contrast to white.
Color DarkenForContrast(Color color, double ratio);
/// For a curve or value that was chosen for a dark background: the colour itself, or a shade that can be read on white.
Color ShadeOnWhite(Color color);
