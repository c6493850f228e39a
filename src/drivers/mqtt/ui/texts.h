#pragma once

#include "common/text.h"
#include "workbench/texts.h"

namespace text {
inline constexpr Text TimeoutColumn{3745, "Timeout"};
inline constexpr Text TopicColumn{3842, "Topic"};
inline constexpr Text TopicMqtt{3843, "MQTT"};
} // namespace text
