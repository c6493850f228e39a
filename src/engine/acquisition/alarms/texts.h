#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text AlarmLimit{2976, "Limit"};
inline constexpr Text NewActiveAlarm{3527, "New active alarm"};
inline constexpr Text InactiveAlarm{3528, "Inactive alarm"};
} // namespace text
