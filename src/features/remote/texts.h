#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text ReplaceServerFileQuestion{1290, "File already exists. Overwrite?"};
inline constexpr Text ReplaceServerFile{1533, "Overwrite"};
inline constexpr Text ConnectingToServer{1761, "Connecting to data acquisition server %s ..."};
inline constexpr Text DisconnectingClients{1762, "Disconnecting online clients..."};
inline constexpr Text NoOnlineProjects{1763, "No online projects found!"};
inline constexpr Text CannotOpenRemoteProject{1770, "Unable to open remote project!"};
inline constexpr Text ComputerNotFound{1924, "Computer %s not found!"};
inline constexpr Text ServerVersionDiffers{2484, "The program versions of server and client differ!"};
inline constexpr Text AllServiceProjects{2600, "All projects"};
inline constexpr Text OnlineProjectFrom{2645, "Online project from remote computer: %s"};
inline constexpr Text OtherUserAdministration{
    2802, "The data acquisition server uses a different user administration than this computer. Please login again. If "
          "this message comes again, contact your administrator to link your computer to the correct user database."};
inline constexpr Text ComputerNotResponding{3064, "Computer %s is not responding!"};
inline constexpr Text FileSizeColumn{3330, "Size"};
inline constexpr Text InUseOnServer{3332, "A project with this name is already loaded and in use on the daq server!"};
inline constexpr Text StartingOnServer{3333, "Starting measurement..."};
inline constexpr Text ReceivingFromService{3793, "Receiving information from service"};
inline constexpr Text InUseOnClient{3829, "A project with this name is already loaded and in use on the client!"};
} // namespace text
