#pragma once

// Of the setup editors and the settings dialogs.

#include "common/text.h"

namespace text {
inline constexpr Text SelectModuleType{1428, "Select new module type"};
inline constexpr Text SpanMinimum{2613, "Span min"};
inline constexpr Text SpanMaximum{2614, "Span max"};
inline constexpr Text ScaleMinimum{2616, "Scale min"};
inline constexpr Text ScaleMaximum{2617, "Scale max"};
inline constexpr Text ReferenceChannel{2619, "Ref chn"};
inline constexpr Text InputRangePage{2621, "Input/range"};
inline constexpr Text AlarmSettingsPage{2623, "Alarm settings"};
inline constexpr Text AlarmHysteresis{2625, "Hysteresis"};
inline constexpr Text AlarmRelay{2627, "Relay"};
inline constexpr Text DeviceBufferWillBeCleared{3499, "Warning! Device buffer will be cleared sample rate!!!"};
inline constexpr Text AlarmDelay{3372, "Delay"};
inline constexpr Text InputErrorInLine{1739, "Input error in line %d"};
inline constexpr Text SearchCount{2526, "Count"};
inline constexpr Text StationId{3486, "ID"};
inline constexpr Text CardBackupActive{3270, "Backup active"};
inline constexpr Text CardBackupInactive{3271, "Backup not active!"};
inline constexpr Text ConstantsPage{3228, "Constants"};
inline constexpr Text TopicDeviceConfiguration{3394, "Device_configuration"};
} // namespace text
