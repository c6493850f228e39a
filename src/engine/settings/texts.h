#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text SelectCaption{1459, "Select"};
inline constexpr Text UserFileCorrupt{1983, "User login file corrupt!!!"};
inline constexpr Text NoProjectAccess{2078, "You have no access rights to handle this project!!!"};
inline constexpr Text Administrator{2283, "Administrator"};
inline constexpr Text Computer{2477, "Computer"};
inline constexpr Text ConfigurationFileCorrupt{2478, "Configuration file corrupt:"};
inline constexpr Text LoadBackupUserFile{
    2481, "Cannot load user access file. Please inform your system administrator.\nLoad backup file?"};
inline constexpr Text ApplicationTitle{57344, "ZELK9"};
} // namespace text
