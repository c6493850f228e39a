#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ChannelNameHeading{1406, "Chn"};
inline constexpr Text TestMeasurementTitle{1410, "Test measurement"};
inline constexpr Text CompleteMeasurementTime{1455, "Complete measurement time"};
inline constexpr Text SoloWindowTitle{1481, "Solo"};
inline constexpr Text BarWindowTitle{1824, "Bargraph"};
inline constexpr Text BarItemHint{1826, "To configure a bar item you have to double click in the window!"};
inline constexpr Text CopyFromBarItem{2077, "Copy from ?"};
inline constexpr Text ReferenceMeasurementTitle{2509, "Reference measurement"};
inline constexpr Text BarWindowTopic{3413, "Bargraph"};
inline constexpr Text TextWindowTopic{3469, "Text_Window"};
inline constexpr Text SoloWindowTopic{3500, "Solo_Window"};
} // namespace text
