#include "engine/project/math/counter_wrap.h"

#include "common/numbers/numeric.h"

#include <algorithm>
#include <cmath>

std::optional<double> CounterWraps::Find(double lastReading, double reading, double maximum)
{
    constexpr double FallThatCounts = 0.1;
    constexpr double CredibleHaste = 10;
    const double top = maximum != 0 ? maximum : lastReading;
    if (!(lastReading > reading + Tolerance + std::abs(top) * FallThatCounts)) {
        m_largestRise = std::max(m_largestRise.value_or(0), reading - lastReading);
        return std::nullopt;
    }
    const double rise = top - lastReading + reading;
    const bool isNearTop = lastReading >= top * (1 - FallThatCounts);
    const bool isTooFast = m_largestRise && rise > *m_largestRise * CredibleHaste;
    if (lastReading > top || (isTooFast && !isNearTop))
        return lastReading;
    m_largestRise = std::max(m_largestRise.value_or(0), rise);
    return top;
}
