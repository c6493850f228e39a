#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text UnknownFileFormat{1467, "Unknown format!"};
} // namespace text
