#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotLoadScript{1926, "Cannot load script:\n%s"};
inline constexpr Text ScriptOverflow{2685, "Overflow"};
} // namespace text
