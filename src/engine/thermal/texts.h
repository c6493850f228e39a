#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text PreparingImageFile{3078, "Preparing IR-file..."};
}
