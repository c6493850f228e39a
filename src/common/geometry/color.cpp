#include "common/geometry/color.h"

#include "common/format.h"

#include <algorithm>

Color AdjustColor(Color color, int red, int green, int blue, int minimum)
{
    const auto limit = [minimum](int component) { return std::min(std::max(component, minimum), 255); };
    return Rgb(limit(RedOf(color) + red), limit(GreenOf(color) + green), limit(BlueOf(color) + blue));
}

Color ColorVariant(Color base, int index)
{
    const auto towardsMiddle = [](int component, int amount) { return component <= 128 ? amount : -amount; };

    // The four decimal digits of the index are the lightening and the three components' own steps.
    const int lightening = index / 1000 * 10;
    return AdjustColor(base, lightening + towardsMiddle(RedOf(base), index / 100 % 10),
                       lightening + towardsMiddle(GreenOf(base), index / 10 % 10),
                       lightening + towardsMiddle(BlueOf(base), index % 10));
}

std::vector<Color> MakeColorVariants(Color base)
{
    std::vector<Color> variants(ColorVariantCount);
    for (int index = 0; index < ColorVariantCount; ++index)
        variants[index] = ColorVariant(base, index);
    return variants;
}

QString ColorToHtml(Color color)
{
    return Format("#%02X%02X%02X", RedOf(color), GreenOf(color), BlueOf(color));
}
