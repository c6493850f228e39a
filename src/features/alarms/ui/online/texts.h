#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text OnlineAlarmTitle{1668, "Online alarm display"};
inline constexpr Text OnlineAlarmStatusColumn{1969, "Alarm status"};
inline constexpr Text AcknowledgeAllQuestion{2920, "Are you sure to acknowledge ALL alarms?"};
inline constexpr Text OnlineAlarmInfoColumn{3112, "Info"};
inline constexpr Text TopicAlarmWindow{3408, "Alarm_Window"};
} // namespace text
