#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text TrendWindowTitle{1480, "Trend"};
inline constexpr Text SaveMetafileTitle{1537, "Save metafile"};
inline constexpr Text FastDisplayWarning{
    1559, "Warning!\nThis function skips data records, which are necessary for some math formulas in your project. "
          "These formulas (integrations, summations) will display wrong values!"};
inline constexpr Text MetafileFilter{1608, "Meta files (*.emf)"};
inline constexpr Text NoGraphicChannel{1657, "No channel set to graphic output!"};
inline constexpr Text LongTermTrendTitle{1759, "Long term trend"};
inline constexpr Text ComparisonTitle{1782, "Comparison of AutoFile records"};
inline constexpr Text RemoveTimeZoneQuestion{1809, "Remove current time zone???"};
inline constexpr Text CursorsCoverAllData{1840, "To delete all the data you have to select the menu Project/Data!!!"};
inline constexpr Text CursorWindowTitle{1863, "Cursor window"};
inline constexpr Text SaveTrendBitmapTitle{2523, "Save bitmap"};
inline constexpr Text ResetToTotalFile{2797, "Total file"};
inline constexpr Text SelectResetRange{2798, "Select time range to reset x-axis:"};
inline constexpr Text ResetToDefaultRange{2799, "Default range"};
inline constexpr Text GraphSettingsTitle{2861, "Settings of graphic window"};
inline constexpr Text ResetToTotalBuffer{2870, "Total buffer"};
inline constexpr Text FastDisplaySuffix{2972, "Fast display"};
inline constexpr Text DeleteBetweenCursors{3023, "All data between cursors will be deleted!"};
inline constexpr Text ProfileWindowTitle{3062, "Profile"};
inline constexpr Text TrendJpegFilter{3240, "JPeg files (*.jpg)"};
inline constexpr Text OfflineTrendTopic{3452, "Graphic_Standard_Offline_Displa"};
inline constexpr Text OnlineTrendTopic{3454, "Trend_Window"};
inline constexpr Text DynamicAlarmFileTopic{3453, "Dynamic_Alarm_File"};

inline Text TrendTopic(bool online)
{
    return online ? OnlineTrendTopic : OfflineTrendTopic;
}
} // namespace text
