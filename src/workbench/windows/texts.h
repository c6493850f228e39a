#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text EventColumn{1839, "Event"};
} // namespace text
