#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text EventChannel{1492, "Channel"};
} // namespace text
