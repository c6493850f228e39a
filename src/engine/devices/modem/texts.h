#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text NoModemInstalled{1637, "No remote device installed in the system!\nSee Windows configuration."};
inline constexpr Text CannotInitializeTelephony{1654, "Cannot initialize TAPI!"};
} // namespace text
