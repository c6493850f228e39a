#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text NotDefined{2381, "Not defined"};
inline constexpr Text ItemColumn{3140, "Item"};
inline constexpr Text TimeoutColumn{3745, "Timeout"};
inline constexpr Text TopicColumn{3842, "Topic"};
inline constexpr Text TopicMqtt{3843, "MQTT"};
} // namespace text
