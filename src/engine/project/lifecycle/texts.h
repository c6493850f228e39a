#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text ProjectInUse{1321, "Operation failed! Selected project is already in use."};
inline constexpr Text StopBeforeClosing{
    1404, "This project is running a data acquisition.\nThe measurement must be stopped before closing the project."};
inline constexpr Text TimeRangeChoice{1407, "Time range"};
inline constexpr Text SelectAutoFiles{2520, "The project contains several AutoFiles. Please select files to scan."};
inline constexpr Text CurrentFile{2521, "Current file"};
inline constexpr Text AllAutoFiles{2522, "All AutoFiles"};
inline constexpr Text LocalConfigurationFound{
    1575, "For this project ZELK found a local configuration file. Which should be loaded?"};
inline constexpr Text OriginalButton{1576, "Original"};
inline constexpr Text MeasurementStoppedMark{2590, " (measurement stopped)"};
inline constexpr Text WaitingForStartTrigger{3212, "Waiting for start trigger..."};
inline constexpr Text AlarmNotAcknowledged{3495, "At least one alarm is not yet acknowledged <%s>!"};
} // namespace text
