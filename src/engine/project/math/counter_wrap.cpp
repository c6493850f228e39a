#include "engine/project/math/counter_wrap.h"

#include "common/numbers/numeric.h"

#include <algorithm>
#include <cmath>

void CounterWraps::Learn(double rise, double seconds)
{
    m_largestRise = std::max(m_largestRise.value_or(0), rise);
    if (seconds > 0) {
        m_counted += rise;
        m_seconds += seconds;
    }
}

std::optional<double> CounterWraps::Find(double lastReading, double reading, double maximum, double seconds)
{
    constexpr double FallThatCounts = 0.1;
    const auto hasFallen = [&](double top) {
        return lastReading > reading + Tolerance + std::abs(top) * FallThatCounts;
    };
    const double usual =
        m_largestRise.value_or(0) + (m_seconds > 0 ? m_counted / m_seconds * std::max(seconds, 0.0) : 0);
    const auto isCredible = [&](double rise, double haste) { return !m_largestRise || rise <= usual * haste; };

    const double rise = maximum - lastReading + reading;
    // Near its maximum, also one that has stood still or gone slowly until now.
    const bool isNearTop = lastReading >= maximum * (1 - FallThatCounts);
    const bool hasWrapped = maximum != 0 && lastReading <= maximum && hasFallen(maximum) &&
                            (isCredible(rise, isNearTop ? 100 : 2) || (isNearTop && usual == 0));
    // A small fall is a correction, unless the counter can have come from 0 since.
    const bool isFromZero = reading <= lastReading * FallThatCounts || seconds == 0 || isCredible(reading, 2);
    const bool isReset = hasFallen(lastReading) && (hasFallen(maximum) || isFromZero);
    if (!hasWrapped && isReset)
        return lastReading;
    Learn(hasWrapped ? rise : std::max(reading - lastReading, 0.0), seconds);
    return hasWrapped ? std::optional(maximum) : std::nullopt;
}
