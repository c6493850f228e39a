#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text LoggerChannelName{3830, "PWX channel name"};
inline constexpr Text ProgramChannelName{3833, "ZELK channel name"};
inline constexpr Text TopicPwx{3834, "PWX700"};
} // namespace text
