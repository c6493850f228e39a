#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text SpansCorrected{1588, "Not all span values are valid. They will be automatically corrected!"};
inline constexpr Text SquareRootMode{1604, "SQRT"};
inline constexpr Text FirstChannelHasNoDelta{1605, "Delta measurement not allowed for first channel!"};
inline constexpr Text DeltaOfScaledChannel{1606, "Delta channel cannot be referenced to a scaled or sqrt channel."};
inline constexpr Text SetupHasMathChannels{1607, "Setup contains math channels, which are not supported!"};
inline constexpr Text LogarithmicMode{2538, "LOG"};
} // namespace text
