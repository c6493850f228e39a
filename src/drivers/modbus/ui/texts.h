#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ModbusLow{2855, "Low"};
inline constexpr Text ModbusHigh{2856, "High"};
inline constexpr Text ModbusPreset{2900, "Preset"};
inline constexpr Text InterfaceSettingsAlreadyUsed{2932,
                                                   "The interface settings are already used by another instrument"};
} // namespace text
