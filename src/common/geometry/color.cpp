#include "common/geometry/color.h"

#include "common/format.h"

#include <algorithm>

Color AdjustColor(Color color, int red, int green, int blue, int minimum)
{
    const auto limit = [minimum](int component) { return std::min(std::max(component, minimum), 255); };
    return Rgb(limit(RedOf(color) + red), limit(GreenOf(color) + green), limit(BlueOf(color) + blue));
}

std::vector<Color> MakeColorVariants(Color base)
{
    constexpr int Count = 10000;
    const auto towardsMiddle = [](int component, int amount) { return component <= 128 ? amount : -amount; };

    // The four decimal digits of the index are the lightening and the three components' own steps.
    std::vector<Color> variants(Count);
    for (int index = 0; index < Count; ++index) {
        const int lightening = index / 1000 * 10;
        variants[index] = AdjustColor(base, lightening + towardsMiddle(RedOf(base), index / 100 % 10),
                                      lightening + towardsMiddle(GreenOf(base), index / 10 % 10),
                                      lightening + towardsMiddle(BlueOf(base), index % 10));
    }
    return variants;
}

QString ColorToHtml(Color color)
{
    return Format("#%02X%02X%02X", RedOf(color), GreenOf(color), BlueOf(color));
}
