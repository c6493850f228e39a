#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text VendorLibraryMissing{3366, "Library (DLL) of the manufacturer not installed"};
} // namespace text
