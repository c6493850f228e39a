#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text NotSigned{2400, "Not signed"};
inline constexpr Text Signed{2401, "Signed"};
inline constexpr Text Accepted{2430, "Accepted"};
inline constexpr Text NotAccepted{2431, "Not accepted"};
} // namespace text
