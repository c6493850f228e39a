#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AlarmProject{1296, "Project"};
inline constexpr Text AlarmLimit{2976, "Limit"};
inline constexpr Text NewActiveAlarm{3527, "New active alarm"};
inline constexpr Text InactiveAlarm{3528, "Inactive alarm"};
} // namespace text
