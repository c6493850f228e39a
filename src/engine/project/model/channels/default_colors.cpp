#include "engine/project/model/channels/default_colors.h"

#include "engine/settings/program/base_config_info.h"

#include <array>
#include <mutex>
#include <vector>

namespace {

constexpr std::array<Color, 10> FixedColors{0x00C000, 0xFF0000, 0x2C2CA4, 0x00A4FF, 0xE42C8C,
                                            0x34CC9C, 0xE8D8AC, 0xF084F0, 0x808080, 0x0000FF};
constexpr std::array<Color, 12> BaseColors{0xFFC8C8, 0xC8FFC8, 0xFFFFC8, 0xC8C8FF, 0xFFC8FF, 0xC8FFFF,
                                           0xC8C8C8, 0xC880FF, 0xC8FF80, 0xFF80C8, 0xFFC880, 0xFFFFFF};
constexpr int LightBackgroundFrom = 50;
constexpr int DarkeningOnLight = -64;
constexpr int ShadeStep = 30;
constexpr int ShadeCount = 3;

Color Shifted(Color color, int amount)
{
    return AdjustColor(color, amount, amount, amount);
}

std::vector<Color> MakeColorList(int backgroundBrightness)
{
    const bool light = backgroundBrightness >= LightBackgroundFrom;
    std::vector<Color> colors(FixedColors.begin(), FixedColors.end());
    for (int shade = 0; shade < ShadeCount; ++shade) {
        for (const Color base : BaseColors) {
            colors.push_back(light ? Shifted(Shifted(base, DarkeningOnLight), shade * ShadeStep)
                                   : Shifted(base, -shade * ShadeStep));
        }
    }
    return colors;
}

struct Palette {
    std::mutex mutex;
    std::vector<Color> colors = MakeColorList(DisplaySettings{}.backgroundPercent);
    std::size_t handedOut = 0;
};

Palette& ThePalette()
{
    static Palette palette;
    return palette;
}

} // namespace

void BuildDefaultColorList(int backgroundBrightness)
{
    std::scoped_lock lock(ThePalette().mutex);
    ThePalette().colors = MakeColorList(backgroundBrightness);
}

Color TakeNextChannelColor()
{
    Palette& palette = ThePalette();
    std::scoped_lock lock(palette.mutex);
    return palette.colors[palette.handedOut++ % palette.colors.size()];
}
