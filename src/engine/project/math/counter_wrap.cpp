#include "engine/project/math/counter_wrap.h"

#include "common/numbers/numeric.h"

#include <algorithm>
#include <cmath>

double CounterWraps::Expected(double seconds) const
{
    return m_seconds > 0 ? m_counted / m_seconds * std::max(seconds, 0.0) : 0;
}

void CounterWraps::Learn(double rise, double seconds)
{
    m_largestSurprise = std::max(m_largestSurprise, rise - Expected(seconds));
    if (seconds > 0) {
        m_counted += rise;
        m_seconds += seconds;
    }
}

std::optional<double> CounterWraps::Find(double lastReading, double reading, double maximum, double seconds)
{
    constexpr double FallThatCounts = 0.1;
    constexpr double IncredibleHaste = 30;
    constexpr double LeastHaste = 0.01; ///< of the range, also for a counter that stood
    // Of the range, too. A new meter may already show a little, but a counter whose speed is not known yet may have
    // come as near by itself.
    constexpr double NearZero = 0.01;
    constexpr double NearZeroAtFirst = 0.0001;
    const auto hasFallen = [&](double top) {
        return lastReading > reading + Tolerance + std::abs(top) * FallThatCounts;
    };
    const double expected = Expected(seconds);
    const double usual = expected + m_largestSurprise;
    const double credible = std::max(usual * IncredibleHaste, maximum * LeastHaste);
    const double rise = maximum - lastReading + reading;
    const double nearZero = maximum * (usual > 0 ? NearZero : NearZeroAtFirst);
    const bool looksReset = reading <= std::max(usual, nearZero) && rise > credible;
    if (maximum != 0 && lastReading <= maximum && hasFallen(maximum) && !looksReset) {
        // Should it have been a reset all the same, the next ones are still found. The first rise is all that is known.
        Learn(usual > 0 ? std::min(rise, credible) : rise, seconds);
        return maximum;
    }
    // A small fall is a correction, unless the counter can have come from 0 since.
    const bool isFromZero =
        hasFallen(maximum) || seconds == 0 || reading <= std::max(usual, lastReading * FallThatCounts);
    if (hasFallen(lastReading) && isFromZero)
        return lastReading;
    Learn(std::max(reading - lastReading, 0.0), seconds);
    return std::nullopt;
}
