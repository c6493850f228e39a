#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text StopProjectQuestion{1401, "Stop data acquisiton of project <%s> ?"};
inline constexpr Text CreatingMathFile{1464, "Creating new mathematical file"};
inline constexpr Text UserFunctionsButton{1465, "User functions"};
inline constexpr Text PolynomialsButton{1466, "Polynomials"};
inline constexpr Text ServerButton{1966, "Server"};
inline constexpr Text PauseProjectQuestion{2307, "Pause data acquisition of project < %s > ?"};
inline constexpr Text ContinueProjectQuestion{2308, "Continue data acquisition of project < %s > ?"};
inline constexpr Text TemplateFileFilter{2556, "Template files (*.tml)"};
inline constexpr Text SwitchedToAlternativeFolder{
    2681,
    "Warning!\nThe project has been switched to the alternative saving directory, because of disk/network problems!\n"};
inline constexpr Text SelectKeyInputDevice{2693, "Select KEYDRV"};
inline constexpr Text ProjectNotLoadedQuestion{3083, "Project <%s> couldn`t be loaded."};
inline constexpr Text SelectActiveProjectCaption{3211, "Select active project"};
inline constexpr Text StoppingMeasurement{3343, "Stopping measurement..."};
inline constexpr Text WelcomeTopic{3458, "Welcome"};
inline constexpr Text CloseOnServerQuestion{3510, "Close remote project on daq server too?"};
inline constexpr Text ProjectInUseElsewhere{3511, "Project is currently in use / modified by another system!"};
inline constexpr Text CloseAllOnServerQuestion{
    3593, "Close all projects only on client or also all not running projects on server"};
} // namespace text
