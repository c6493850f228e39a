#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotLoadIRFile{3015, "Cannot load IR file"};
}
