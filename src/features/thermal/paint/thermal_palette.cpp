#include "features/thermal/paint/thermal_palette.h"

#include <algorithm>

namespace {

constexpr int KeyDistance = 32;
constexpr int KeyCount = 9;

/// As 0xRRGGBB: every 32nd colour, and the last.
constexpr std::uint32_t KeyColors[][KeyCount] = {
    {0x4D0075, 0x1F1CB3, 0x0076F5, 0x00CFAD, 0x00C500, 0xBCEB00, 0xFF8000, 0xFB0025, 0xE9A6A6},
    {0x1928BA, 0x1942D2, 0x1C72E6, 0x41ADF4, 0xFFEAFF, 0xF4AD41, 0xE6721C, 0xD24219, 0xB92819},
    {0x31009B, 0x00AAD3, 0x00F8DD, 0x00A34A, 0x90C000, 0xFEF600, 0xB07700, 0xAF0067, 0xFD00EE},
    {0x001A11, 0x380083, 0x8B009C, 0xC3147B, 0xE4423E, 0xF57908, 0xFBB200, 0xFCE349, 0xFEFFFC},
    {0x000000, 0x202020, 0x404040, 0x606060, 0x808080, 0xA0A0A0, 0xC0C0C0, 0xE0E0E0, 0xFFFFFF},
    {0x000000, 0x350000, 0x6B0000, 0xA00000, 0xD50000, 0xFF1200, 0xFF6200, 0xFFB200, 0xFFFF00},
    {0x000000, 0x200000, 0x400000, 0x600000, 0x802800, 0xA05E27, 0xC09470, 0xE0CAB9, 0xFFFFFF},
};

ThermalPalette MakePalette(const std::uint32_t (&keys)[KeyCount])
{
    ThermalPalette palette;
    const int last = static_cast<int>(palette.size()) - 1;
    for (int entry = 0; entry <= last; ++entry) {
        const int key = std::min(entry / KeyDistance, KeyCount - 2);
        const int start = key * KeyDistance;
        const int length = std::min(start + KeyDistance, last) - start;
        const auto part = [&](int shift) {
            const int from = static_cast<int>(keys[key] >> shift & 0xFF);
            const int to = static_cast<int>(keys[key + 1] >> shift & 0xFF);
            return from + (to - from) * (entry - start) / length;
        };
        palette[static_cast<std::size_t>(entry)] = Rgb(part(16), part(8), part(0));
    }
    return palette;
}

} // namespace

const ThermalPalette& GetThermalPalette(int index)
{
    static const auto palettes = [] {
        std::array<ThermalPalette, std::size(KeyColors)> made;
        std::ranges::transform(KeyColors, made.begin(), MakePalette);
        return made;
    }();
    return palettes[static_cast<std::size_t>(std::clamp(index, 0, static_cast<int>(palettes.size()) - 1))];
}
