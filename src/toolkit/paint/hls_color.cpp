#include "toolkit/paint/hls_color.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int ByteMax = 255;
constexpr float FullCircle = 360;
constexpr float Sector = 60;

std::uint8_t ToByte(float value)
{
    return static_cast<std::uint8_t>(std::clamp(value, 0.0F, float{ByteMax}));
}

int HueToRgb(float m1, float m2, float hue)
{
    if (hue > FullCircle)
        hue -= FullCircle;
    else if (hue < 0)
        hue += FullCircle;

    float component = m1;
    if (hue < Sector)
        component = m1 + (m2 - m1) * hue / Sector;
    else if (hue < 3 * Sector)
        component = m2;
    else if (hue < 4 * Sector)
        component = m1 + (m2 - m1) * (4 * Sector - hue) / Sector;
    return ToByte(component * ByteMax);
}

std::uint8_t MoveByPercent(int value, int percent)
{
    return static_cast<std::uint8_t>(percent > 0 ? value + (ByteMax - value) * percent / 100
                                                 : value * (percent + 100) / 100);
}

/// The brightness that the eye sees in an sRGB colour, 0 to 1.
double RelativeLuminance(Color color)
{
    const auto linear = [](double byte) {
        const double part = byte / ByteMax;
        return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(RedOf(color)) + 0.7152 * linear(GreenOf(color)) + 0.0722 * linear(BlueOf(color));
}

} // namespace

Hls RgbToHls(Color color)
{
    const int red = RedOf(color);
    const int green = GreenOf(color);
    const int blue = BlueOf(color);
    const auto [low, high] = std::minmax({red, green, blue});
    const auto sum = static_cast<float>(high + low);
    const auto range = static_cast<float>(high - low);
    const float luminance = sum / (2 * ByteMax);
    if (high == low)
        return {0, ToByte(luminance * ByteMax), 0};

    const float saturation = range / (luminance <= 0.5F ? sum : 2 * ByteMax - sum);
    const auto distance = [&, top = high](int component) { return static_cast<float>(top - component) / range; };
    float hue = 0;
    if (red == high)
        hue = Sector * (6 + distance(blue) - distance(green));
    else if (green == high)
        hue = Sector * (2 + distance(red) - distance(blue));
    else
        hue = Sector * (4 + distance(green) - distance(red));
    if (hue > FullCircle)
        hue -= FullCircle;
    return {ToByte(hue * ByteMax / FullCircle), ToByte(luminance * ByteMax), ToByte(saturation * ByteMax)};
}

Color HlsToRgb(Hls hls)
{
    if (hls.saturation == 0)
        return Rgb(hls.luminance, hls.luminance, hls.luminance);

    const float luminance = static_cast<float>(hls.luminance) / ByteMax;
    const float saturation = static_cast<float>(hls.saturation) / ByteMax;
    const float hue = static_cast<float>(hls.hue) * FullCircle / ByteMax;
    const float m2 = luminance <= 0.5F ? luminance * (1 + saturation) : luminance + saturation - luminance * saturation;
    const float m1 = 2 * luminance - m2;
    return Rgb(HueToRgb(m1, m2, hue + 2 * Sector), HueToRgb(m1, m2, hue), HueToRgb(m1, m2, hue - 2 * Sector));
}

Color TransformHls(Color color, int luminancePercent, int saturationPercent)
{
    Hls hls = RgbToHls(color);
    hls.luminance = MoveByPercent(hls.luminance, luminancePercent);
    hls.saturation = MoveByPercent(hls.saturation, saturationPercent);
    return HlsToRgb(hls);
}

double ContrastRatio(Color first, Color second)
{
    constexpr double Flare = 0.05;
    const double ratio = (RelativeLuminance(first) + Flare) / (RelativeLuminance(second) + Flare);
    return std::max(ratio, 1 / ratio);
}

Color DarkenForContrast(Color color, double ratio)
{
    constexpr Color White = Rgb(ByteMax, ByteMax, ByteMax);
    for (Hls hls = RgbToHls(color); hls.luminance > 0 && ContrastRatio(color, White) < ratio; color = HlsToRgb(hls))
        --hls.luminance;
    return color;
}

Color ShadeOnWhite(Color color)
{
    constexpr int NearlyWhite = 240;
    constexpr int PaleFrom = 190;
    constexpr double StrongContrast = 3.5;
    constexpr double PaleContrast = 6;
    if (std::min({RedOf(color), GreenOf(color), BlueOf(color)}) > NearlyWhite)
        return Rgb(0, 0, 0);
    // A pale colour would end as the strong one of its hue, which other curves may have.
    const bool isPale = RgbToHls(color).luminance > PaleFrom;
    return isPale ? DarkenForContrast(TransformHls(color, 0, -33), PaleContrast)
                  : DarkenForContrast(color, StrongContrast);
}
