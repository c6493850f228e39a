#pragma once

#include "drivers/kit/texts.h"

namespace text {
inline constexpr Text NoUMBDevice{3498, "No UMB device found with device address/id: %d!"};
} // namespace text
