#pragma once

#include "common/text.h"
#include "features/export/texts.h"

namespace text {
inline constexpr Text SettingsSheetTitle{1591, "ZELK Settings"};
inline constexpr Text SettingsPrint{1679, "Print"};
inline constexpr Text AlternativeFolderReadOnly{1846, "ZELK cannot write to the alternative saving directory!!!"};
inline constexpr Text QuancomByDipSwitch{3297, "Quancom: Settings by DIP switch"};
inline constexpr Text TopicNetworkSettings{3433, "Network"};
inline constexpr Text TopicGeneralSettings{3434, "General"};
inline constexpr Text TopicGraphicSettings{3435, "Graphic"};
inline constexpr Text TopicDirectorySettings{3436, "Directories"};
inline constexpr Text TopicZServSettings{3437, "ZServ"};
inline constexpr Text TopicSmsEmailSettings{3438, "SMS_Email"};
inline constexpr Text TopicBatchSettings{3439, "Batch"};
inline constexpr Text TopicMessageSettings{3442, "Messages"};
inline constexpr Text TopicDllSettings{3443, "DLL"};
inline constexpr Text TopicProjectSettings{3444, "Project"};
inline constexpr Text TopicEresSettings{3445, "ERES"};
inline constexpr Text TopicWebServerSettings{3446, "Webserver"};
inline constexpr Text TopicProcessMonitorSettings{3848, "PMON"};
inline constexpr Text TopicDatabaseSettings{24152, "Database"};
} // namespace text
