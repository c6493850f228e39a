#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text RMSSettingsChanged{3603, "%s-->Sample rate: %d (%d), Port: %d (%d), Active: %s (%s)"};
inline constexpr Text DevicesFound{3622, "Devices found: %d"};
} // namespace text
