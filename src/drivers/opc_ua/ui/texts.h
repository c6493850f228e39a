#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text TopicOpcUa{3400, "OPCUA"};
} // namespace text
