#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text TitleOpenProject{1254, "Open project"};
inline constexpr Text ImportCaption{1319, "Import"};
inline constexpr Text FilterProjects{1483, "Projects (*.pro)"};
inline constexpr Text FilterPrinterLayouts{1519, "Printer layouts (*.ply)"};
inline constexpr Text DefaultImportCaption{1740, "Default import"};
inline constexpr Text TitleSelectBaseProject{1741, "Select base project"};
inline constexpr Text ImportModeQuestion{1758, "Import mode?"};
inline constexpr Text NoDataAvailable{1807, "No data available!"};
inline constexpr Text FilterScripts{1836, "ZELK script files (*.vaz)"};
inline constexpr Text FilterBatchDatabases{1916, "Batch data base file (*.bdb)"};
inline constexpr Text FilterTemplates{2556, "Template files (*.tml)"};
inline constexpr Text TitleSaveTemplate{2557, "Save template"};
inline constexpr Text TitleOpenProjectList{2707, "Open project list"};
inline constexpr Text FilterProjectLists{2708, "Project lists (*.prl)"};
inline constexpr Text FilterSounds{2757, "Sound files (*.wav)"};
inline constexpr Text FilterVideos{2758, "Video files (*.avi)"};
inline constexpr Text FilterInfraredFiles{2779, "IR files (*.ird)"};
inline constexpr Text TitleLoadTemplate{2986, "Load template"};
inline constexpr Text FilterLibraries{3130, "DLLs (*.dll)"};
inline constexpr Text NoDotInFileName{1720, "Invalid filename (No '.' allowed)"};
} // namespace text
