#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text CannotOpenFile{1293, "Cannot open file"};
inline constexpr Text Continue{2306, "Continue"};
} // namespace text
