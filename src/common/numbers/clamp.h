#pragma once

/// Limits the value in place and returns it. The upper limit wins where the limits cross, which std::clamp forbids.
inline float ClampFloat(float& value, float low, float high)
{
    if (low > value)
        value = low;
    if (high < value)
        value = high;
    return value;
}
