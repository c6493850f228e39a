#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text Local{1287, "Local"};
inline constexpr Text CannotOpenFile{1293, "Cannot open file"};
inline constexpr Text Continue{2306, "Continue"};
} // namespace text
