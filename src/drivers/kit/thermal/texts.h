#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text NoCameraFound{2756, "No camera found!"};
inline constexpr Text CannotLoadIRFile{3015, "Cannot load IR file"};
} // namespace text
