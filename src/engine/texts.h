#pragma once

// Texts that several folders of this floor and those above it share.

#include "common/text.h"

namespace text {
inline constexpr Text DateLabel{1329, "Date"};
inline constexpr Text GridPlainText{1482, "Text"};
inline constexpr Text GapSourceDownload{1634, "Download..."};
inline constexpr Text TriggerTypeColumn{1680, "Trigger"};
inline constexpr Text FirstScanLabel{1681, "First scan"};
inline constexpr Text Hourly{1685, "hourly"};
inline constexpr Text Daily{1686, "daily"};
inline constexpr Text Monthly{1687, "monthly"};
inline constexpr Text GridStandard{1688, "Standard"};
inline constexpr Text Weekly{1703, "weekly"};
inline constexpr Text OnlineAlarmBatchColumn{1882, "Batch"};
inline constexpr Text UserColumn{2104, "User"};
inline constexpr Text FileWasModified{2437, "!! CRC error. The file has been modified !!"};
inline constexpr Text CommentTitleColumn{2515, "Title"};
inline constexpr Text ScheduleInterval{2752, "Interval"};
} // namespace text
