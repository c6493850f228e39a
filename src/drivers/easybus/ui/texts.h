#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text EasybusId{3486, "ID"};
} // namespace text
