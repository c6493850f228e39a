#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text S7Inputs{3275, "I"};
inline constexpr Text S7Outputs{3276, "O"};
inline constexpr Text TopicS7{3401, "S7"};
} // namespace text
