#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text FilterTimeMeasurements{1676, "TM files (*.tmf)"};
inline constexpr Text TimeMeasurementResults{1678, "Time measurement results"};
inline constexpr Text TimerChannelInvalid{1691, "Invalid channel number!"};
inline constexpr Text TimerNotStarted{1722, "Timer not started!"};
inline constexpr Text Analyzing{1757, "Analyzing..."};
inline constexpr Text TimeMeasurementsTopic{3411, "Time_measurements"};
} // namespace text
