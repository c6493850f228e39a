#pragma once

#include "drivers/kit/texts.h"

namespace text {
inline constexpr Text SelectSlot{2747, "Select slot"};
inline constexpr Text FourWireInFirstHalf{2750, "Only the first half of channels can be used for 4 wire measurements!"};
inline constexpr Text TopicCardInstruments{3397, "Integra_series"};
} // namespace text
