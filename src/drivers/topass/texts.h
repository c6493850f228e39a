#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ToPassConnectionFailed{3157, "Connection failed!"};
} // namespace text
