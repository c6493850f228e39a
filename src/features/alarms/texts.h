#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AdminMailSubject{2091, "ZELK administrator message!"};
inline constexpr Text AdminMailOrigin{2562, "Administrator service"};
} // namespace text
