#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text EasybusId{3486, "ID"};
inline constexpr Text EasybusBufferWillBeCleared{3499, "Warning! Device buffer will be cleared sample rate!!!"};
} // namespace text
