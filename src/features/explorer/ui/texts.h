#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text BatchManagerRoot{1971, "Batch manager"};
inline constexpr Text DatabaseRoot{2056, "Data base"};
} // namespace text
