#pragma once

#include "drivers/smart_dac/texts.h"
#include "workbench/texts.h"

namespace text {
inline constexpr Text SpanMinimum{2613, "Span min"};
inline constexpr Text SpanMaximum{2614, "Span max"};
inline constexpr Text ScaleMinimum{2616, "Scale min"};
inline constexpr Text ScaleMaximum{2617, "Scale max"};
inline constexpr Text ReferenceChannel{2619, "Ref chn"};
inline constexpr Text InputRangePage{2621, "Input/range"};
inline constexpr Text AlarmSettingsPage{2623, "Alarm settings"};
inline constexpr Text AlarmHysteresis{2625, "Hysteresis"};
inline constexpr Text AlarmRelay{2627, "Relay"};
inline constexpr Text ModuleColumn{3096, "Module"};
inline constexpr Text ConstantsPage{3228, "Constants"};
inline constexpr Text AlarmDelay{3372, "Delay"};
inline constexpr Text TopicSmartDac{3402, "SmartDac"};
} // namespace text
