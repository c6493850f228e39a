#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text LastScanColumn{1301, "Last scan"};
inline constexpr Text ManagerWindowTitle{1400, "Data acquisition manager"};
inline constexpr Text SelectProjectToStart{1402, "Select the project for data acquisition."};
inline constexpr Text DeleteAllMessagesQuestion{1475, "Delete all messages?"};
inline constexpr Text LastSavingColumn{2482, "Last saving"};
inline constexpr Text MessageDetailColumn{2682, "Additional information"};
inline constexpr Text ConnectForMessagesQuestion{
    2923, "Do you wish to enable the connection to the DA server to display remote messages?"};
inline constexpr Text TopicManagerWindow{3447, "DA_Manager"};
inline constexpr Text TopicMessageWindow{3448, "Message_Window"};
} // namespace text
