#include "features/thermal/paint/color_range.h"

#include "features/thermal/paint/thermal_pixels.h"

#include <cmath>

namespace {

constexpr float LowestMinimum = -100;
constexpr int FramesToSettle = 10;
constexpr double LongInterval = 1;

float RoundUpToTen(float value)
{
    return std::trunc((value + 9.99f) / 10) * 10;
}

float RoundDownToTen(float value)
{
    return std::floor(value / 10) * 10;
}

void RoundLimits(float& minimum, float& maximum)
{
    constexpr float TinySpan = 0.1f;
    constexpr float AlmostOne = 0.999f;
    const float span = maximum - minimum;
    if (span <= TinySpan) {
        minimum = std::floor(minimum);
        maximum = std::trunc(maximum * 100 + AlmostOne) / 100;
    } else if (span <= 1) {
        minimum = std::floor(minimum * 10) / 10;
        maximum = std::trunc(maximum * 10 + AlmostOne) / 10;
    } else {
        minimum = RoundDownToTen(minimum);
        maximum = RoundUpToTen(maximum);
    }
    maximum += 0.0f; // no "-0"
    if (minimum == maximum)
        maximum += 1;
}

} // namespace

void ColorRange::Reset(ThermoViewSettings& settings)
{
    m_frames = 0;
    m_held.reset();
    const bool automatic = settings.displayFlags.HasAny(AutomaticScalings) || settings.scaleMin == settings.scaleMax;
    m_follows = automatic || !settings.displayFlags.Has(ThermalDisplayFlag::ScaleGiven);
    if (automatic) {
        settings.scaleMin = 0;
        settings.scaleMax = 100;
    }
}

void ColorRange::Follow(ThermoViewSettings& settings, std::span<const std::byte> frame)
{
    if (!m_follows || frame.empty())
        return;
    const Flags<ThermalDisplayFlag> flags = settings.displayFlags;
    float lowest = std::numeric_limits<float>::max();
    float highest = std::numeric_limits<float>::lowest();
    double sum = 0;
    int count = 0;
    VisitTemperatures(settings, frame, [&](float temperature) {
        if (temperature < InvalidPixelLimit) {
            lowest = std::min(lowest, temperature);
            highest = std::max(highest, temperature);
            sum += temperature;
            ++count;
        }
    });
    if (count == 0)
        return;
    lowest = std::max(lowest, LowestMinimum);
    highest = std::max(highest, lowest);

    if (flags.Has(ThermalDisplayFlag::HoldExtremes)) {
        const Extremes held = m_held.value_or(Extremes{lowest, highest});
        m_held = {std::min(held.minimum, lowest), std::max(held.maximum, highest)};
        lowest = m_held->minimum;
        highest = m_held->maximum;
    }
    if (flags.Has(ThermalDisplayFlag::ScaleAroundAverage)) {
        const auto mean = static_cast<float>(sum / count);
        lowest = mean - settings.averageMinus;
        highest = mean + settings.averagePlus;
    }
    const bool isUniform = lowest == highest;
    if (isUniform) {
        lowest -= 1;
        highest += 1;
    }
    RoundLimits(lowest, highest);
    settings.scaleMin = lowest;
    settings.scaleMax = highest;

    const bool settled = ++m_frames >= FramesToSettle || settings.frameInterval >= LongInterval;
    m_follows = flags.HasAny(AutomaticScalings) || isUniform || !settled;
}
