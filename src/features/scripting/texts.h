#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text UnableToCompileScript{1920, "Unable to compile script!"};
inline constexpr Text UnableToRunScript{1921, "Unable to run script!"};
} // namespace text
