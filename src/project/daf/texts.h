#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text UnknownDAFFormat{1467, "Unknown format!"};
} // namespace text
