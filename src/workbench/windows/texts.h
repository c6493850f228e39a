#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text EventColumn{1839, "Event"};
inline constexpr Text UserColumn{2104, "User"};
} // namespace text
