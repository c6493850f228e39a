#include "engine/project/math/counter_wrap.h"

#include "common/numbers/numeric.h"

#include <cmath>

std::optional<double> FindCounterWrap(double lastReading, double reading, double maximum)
{
    constexpr double FallThatCounts = 0.1;
    const bool nearMaximum = lastReading <= maximum && lastReading >= maximum * (1 - FallThatCounts);
    const double top = maximum != 0 && nearMaximum ? maximum : lastReading;
    return lastReading > reading + Tolerance + std::abs(top) * FallThatCounts ? std::optional(top) : std::nullopt;
}
