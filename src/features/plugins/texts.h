#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text DllFunctionNotFound{2494, "DLL function not found:"};
inline constexpr Text DllCannotBeLoaded{2495, "DLL cannot be loaded:"};
} // namespace text
