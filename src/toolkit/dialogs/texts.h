#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CancelButton{1262, "Cancel"};
inline constexpr Text SaveAsTitle{1318, "Save as"};
inline constexpr Text StartTimeAfterEndTime{1335, "Input error: Start time must be lower than end time!"};
inline constexpr Text RequestCancelButton{1498, "Cancel"};
inline constexpr Text OpenFileTitle{1505, "Open file"};
inline constexpr Text HelpButton{3379, "Help"};
inline constexpr Text ContinuesInSeconds{3615, "ZELK will continue in %d seconds"};
inline constexpr Text ExtensionChangeNotAllowed{24001, "Changes to file extension not allowed!"};
} // namespace text
