#pragma once

#include "engine/thermal/thermo_view_settings.h"

#include <optional>

/// Any of these derives the colour scale from each image.
inline constexpr Flags<ThermalDisplayFlag> AutomaticScalings{
    ThermalDisplayFlag::AutomaticScaling, ThermalDisplayFlag::HoldExtremes, ThermalDisplayFlag::ScaleAroundAverage};

/// Follows the temperatures of the images with the limits of the colour scale, until they are given or settled.
class ColorRange {
public:
    /// After a change of the settings.
    void Reset(ThermoViewSettings& settings);
    /// Before an image is drawn.
    void Follow(ThermoViewSettings& settings, std::span<const std::byte> frame);

private:
    struct Extremes {
        float minimum = 0;
        float maximum = 0;
    };

    bool m_follows = true;
    int m_frames = 0;
    std::optional<Extremes> m_held;
};
