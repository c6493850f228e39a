#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text WITSDescription{3031, "Description"};
inline constexpr Text WITSScanInterface{3033, "Scan interface"};
inline constexpr Text WITSStopScanning{3034, "Stop scanning"};
inline constexpr Text WITSAddItems{3035, "Add items"};
} // namespace text
