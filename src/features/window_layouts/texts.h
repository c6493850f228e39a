#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AnalysesOnline{1557, "Online"};
inline constexpr Text LayoutNeedsMeasurement{
    1825, "This window layout contains at least one online window\nYou have to start the measurement first!!!"};
inline constexpr Text LayoutIsStartLayout{1828, "This layout is defined as the measurement startup layout!"};
inline constexpr Text ReplaceWindowLayout{1848, "Identifier already exists! Replace?"};
inline constexpr Text DeleteProjectLayoutTitle{2346, "Delete project window layout"};
inline constexpr Text DeleteMultiProjectLayoutTitle{2347, "Delete multi project window layout"};
inline constexpr Text SelectProjectLayoutTitle{2351, "Select project window layout"};
inline constexpr Text SelectMultiProjectLayoutTitle{2352, "Select multi project window layout"};
inline constexpr Text WindowLayoutFileCorrupt{2546, "Window layout file is corrupt!"};
inline constexpr Text DeleteCommonLayoutTitle{2564, "Delete batch window layout"};
inline constexpr Text LayoutNameEmpty{2736, "Input must not be empty!"};
inline constexpr Text LayoutWithoutOnlineWindow{
    2737, "No online window available!\nLayout will not be set as start default."};
inline constexpr Text AnalysisTimesQuestion{
    3282, "One or more resource analyzers are used.\nZELK can save and restore the current used time range or open the "
          "windows with real time (Online)."};
} // namespace text
