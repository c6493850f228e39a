#pragma once

#include "drivers/kit/texts.h"
#include "drivers/kit/ui/texts.h"

namespace text {
inline constexpr Text SenderId{3227, "Sender id"};
} // namespace text
