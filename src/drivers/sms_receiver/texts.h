#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ModemInitialisationFailed{3230, "Initialization failed! Check SIM card, PIN and signal."};
} // namespace text
