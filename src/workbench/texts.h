#pragma once

// Texts that several folders of this floor and those above it share.

#include "common/text.h"

namespace text {
inline constexpr Text GridFormula{1300, "MATH"};
inline constexpr Text MessageTimeColumn{1330, "Time"};
inline constexpr Text GridColor{1337, "Color"};
inline constexpr Text GridChannelName{1349, "Chn name"};
inline constexpr Text EnterUserGroupName{1355, "Enter group name"};
inline constexpr Text SearchPathColumn{1460, "Path"};
inline constexpr Text SaveButton{1497, "Save"};
inline constexpr Text OfflineDataTitle{1558, "Offline data"};
inline constexpr Text Connecting{1640, "Connecting..."};
inline constexpr Text InvalidInput{1644, "Invalid input!"};
inline constexpr Text GridType{1718, "Type"};
inline constexpr Text DeviceInUse{1738, "Device is already in use!"};
inline constexpr Text RemoteOnlineProjectLabel{1765, "Remote online project"};
inline constexpr Text GridSourceChannel{1831, "Select source channel"};
inline constexpr Text RecordModified{1834, "!!Data modified!!"};
inline constexpr Text CloseEntireProject{1864, "Close entire project?"};
inline constexpr Text ImportedFileSuffix{1906, "Imported file"};
inline constexpr Text ItemAlreadyExists{1930, "Item already exists!"};
inline constexpr Text ExtrasSheetCaption{1998, "Extras"};
inline constexpr Text NotDefined{2381, "Not defined"};
inline constexpr Text ScriptModeColumn{2611, "Mode"};
inline constexpr Text DownloadRangeColumn{2612, "Range"};
inline constexpr Text MaximumColumn{2788, "Maximum"};
inline constexpr Text MinimumColumn{2789, "Minimum"};
inline constexpr Text GridOutputs{2803, "Outputs"};
inline constexpr Text IgnoreChoice{2904, "Ignore"};
inline constexpr Text ProjectCreatorLabel{2928, "Creator"};
inline constexpr Text GridRow{2985, "Row"};
inline constexpr Text GridMultipleFrames{
    3367, "The print layout contains multiple frames, which are not supported by this type of window or data"};
inline constexpr Text AverageChoice{3103, "Average"};
inline constexpr Text ItemColumn{3140, "Item"};
inline constexpr Text ChannelCountLabel{1297, "Channels"};
inline constexpr Text ScalingMode{1603, "Scaling"};
} // namespace text
