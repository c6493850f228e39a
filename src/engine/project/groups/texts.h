#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AllChannels{1503, "All channels"};
} // namespace text
