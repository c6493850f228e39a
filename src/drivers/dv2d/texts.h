#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text FieldDeviceNotFound{2905, "Device not found in device manager: %s"};
inline constexpr Text FieldLibraryMissing{
    2934,
    "DV2D related DLL not installed! Measurement computing DLL for relay card must be installed, even if not used!"};
inline constexpr Text FieldConfigurationError{3250, "DV2D configuration error. Please check also <tavexlog.txt>!"};
} // namespace text
