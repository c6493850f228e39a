#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

/// How far two values are apart. Both were rounded to floats, so 20.1 and 20.2 need not be exactly 0.1 apart.
struct ValueDistance {
    double distance = 0;
    double rounding = 0;

    static ValueDistance Between(float a, float b)
    {
        // Else a value that stays where it is would pass a limit below its rounding.
        if (a == b)
            return {};
        return {std::abs(double{a} - double{b}),
                std::max(std::abs(a), std::abs(b)) * double{std::numeric_limits<float>::epsilon()}};
    }

    bool IsBelow(double limit) const { return distance < limit - rounding; }
    bool Reaches(double limit) const { return distance >= limit - rounding; }
    bool Exceeds(double limit) const { return distance > limit + rounding; }
};
