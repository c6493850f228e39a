#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text StartTime{1398, "Start time"};
inline constexpr Text StopTime{1660, "Stop time"};
inline constexpr Text NoSaving{1711, "No saving"};
inline constexpr Text Controlled{1712, "Controlled"};
inline constexpr Text AutomationExport{2182, "Automation export"};
inline constexpr Text AutomationPrintout{2183, "Automation printout"};
inline constexpr Text AutomationScripts{2184, "Automation scripts"};
inline constexpr Text LevelSwitchChanged{2196, "Channel %d, level %d, alarm: %s (%s)"};
inline constexpr Text LevelTypeChanged{2197, "Channel %d, level %d, alarm type: %s (%s)"};
inline constexpr Text LevelValueChanged{2199, "Channel %d, level %d, alarm value: %s (%s)"};
inline constexpr Text LevelDelayChanged{2202, "Channel %d, level %d, alarm delay: %s (%s)"};
inline constexpr Text RawData{2501, "Raw data"};
inline constexpr Text MathData{2502, "Math data"};
inline constexpr Text Hold{2540, "Hold"};
inline constexpr Text GroupManager{3612, "Group manager"};
} // namespace text
