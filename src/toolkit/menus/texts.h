#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text MenuExtras{3043, "&Extras"};
inline constexpr Text MenuMathematic{3044, "&Mathematic"};
inline constexpr Text MenuDataAcquisition{3045, "D&ata acquisition"};
inline constexpr Text MenuWindow{3047, "&Window"};
inline constexpr Text MenuOptions{3048, "&Options"};
inline constexpr Text MenuProject{3806, "&Project"};
inline constexpr Text MenuDisplay{3807, "&Display"};
inline constexpr Text MenuHelp{3808, "&?"};
inline constexpr Text MenuBatchManager{4393, "&Batch manager"};
inline constexpr Text MenuConfiguration{4394, "&Configuration"};
} // namespace text
