#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text LowOnMemory{1267, "Low on memory!"};
} // namespace text
