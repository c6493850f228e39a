#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AlarmSettingsTopic{3406, "Alarm_Settings"};
inline constexpr Text ChannelAlarmsTopic{3407, "Channel_alarms"};
} // namespace text
