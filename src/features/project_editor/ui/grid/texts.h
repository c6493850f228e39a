#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text GridProjectConfiguration{1385, "Project configuration"};
inline constexpr Text GridSaveMode{3109, "Save mode:"};
inline constexpr Text GridExternalTrigger{2913, "External trigger:"};
inline constexpr Text GridIndex{3110, "Index"};
inline constexpr Text GridAddOne{1511, "+1"};
inline constexpr Text GridAddSeveral{1512, "+?"};
inline constexpr Text GridNewChannelCount{1506, "Number of new channels?"};
inline constexpr Text GridBottom{2817, "Bottom"};
inline constexpr Text GridTop{2818, "Top"};
inline constexpr Text GridAtMarkedLine{1510, "At marked line"};
inline constexpr Text GridTextNotFound{3610, "Text not found"};
inline constexpr Text GridBlockDevice{1564, "Select device for block operation"};
inline constexpr Text GridBlockInput{1565, "Select new channel"};
inline constexpr Text GridAlarmBlockKind{3065, "Type of alarm block operation?"};
inline constexpr Text GridSetValues{3182, "Set values..."};
inline constexpr Text GridModificationKind{2535, "Type of modification?"};
inline constexpr Text GridSelection{2536, "Selection"};
inline constexpr Text GridPlaceholders{3620, "Define placeholders for math formulas"};
inline constexpr Text GridPlaceholder{3621, "Placeholder"};
inline constexpr Text GridHelpTopic{3425, "Project_Parameters"};
inline constexpr Text GridUserColumn{3221, "User column"};
inline constexpr Text GridOutputScaling{2615, "Scaling"};
inline constexpr Text GridOutputDeadBand{3125, "Dead band"};
inline constexpr Text TagManagementTopic{3431, "Tag_Management"};
} // namespace text
