#pragma once

#include "drivers/kit/texts.h"

namespace text {
inline constexpr Text SearchCount{2526, "Count"};
inline constexpr Text SenderId{3227, "Sender id"};
} // namespace text
