#pragma once

#include "common/geometry/color.h"

/// How a trend window shows one channel.
struct TrendChannelDisplayInfo {
    bool visible = true;
    double yMinimum = 0;
    double yMaximum = 0;
    int lineType = 0; ///< solid, dash, dot, dash-dot, dash-dot-dot
    Color color = 0;
    Color secondColor = 0; ///< the next shade after `color`

    bool operator==(const TrendChannelDisplayInfo&) const = default;
};
