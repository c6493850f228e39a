#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text FlirFiles{2990, "Flir files (*.fpf;*.seq)"};
inline constexpr Text InvalidEmissivity{2991, "Invalid emissivity value"};
inline constexpr Text InvalidDistance{2992, "Invalid distance value"};
} // namespace text
