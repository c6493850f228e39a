#pragma once

#include "common/texts.h"
#include "workbench/texts.h"

namespace text {
inline constexpr Text InvalidAutoFileInterval{1526, "Interval time is invalid!\nDays 0-999, Hours 0-23, Minutes 0-59."};
inline constexpr Text InvalidAutoFileStart{1527, "Invalid start number! (0-99999)"};
inline constexpr Text InvalidAutoFileEnd{1528, "Invalid end number! (0-99999)"};
inline constexpr Text InvalidAutoFileRestart{1529, "Invalid restart number! (0-99999)"};
inline constexpr Text DefaultSheetCaption{1821, "Project default settings"};
inline constexpr Text TriggerStops{1881, "Stop"};
inline constexpr Text NoDataSaved{2650, "This setting will save no data!!!"};
inline constexpr Text ProjectPathsTopic{3426, "Project_Pathes"};
inline constexpr Text AutoFileTopic{3427, "AutoFile_setup"};
inline constexpr Text DataReductionTopic{3429, "Data_Reduction"};
inline constexpr Text AutoTimeTopic{3430, "Automatic_data_acquisition"};
inline constexpr Text ProjectDefaultsTopic{24142, "Project_Defaults"};
inline constexpr Text ProjectExtrasTopic{24143, "Extras"};
} // namespace text
