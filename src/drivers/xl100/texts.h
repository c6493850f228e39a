#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text NoXL100{3007, "The connected device is not a XL100"};
inline constexpr Text NoSetupDuringLogging{3008, "During internal logging no setup can be received!"};
inline constexpr Text XLCFCard{3009, "CF card"};
inline constexpr Text XLSDCard{3152, "SD card"};
} // namespace text
