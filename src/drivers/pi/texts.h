#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CopyCalibrationFiles{3484, "Please copy calibration files (CD) to %s"};
inline constexpr Text EnterNewFocus{3541, "Enter new focus (0-100)"};
} // namespace text
