#pragma once

#include "common/text.h"

namespace text {

inline constexpr Text CallDialTone{1638, "Dial tone..."};
inline constexpr Text CallDialing{1639, "Dialing..."};
inline constexpr Text CallConnected{1641, "CONNECTED!"};
inline constexpr Text CallCannotStart{1642, "ZELK cannot start connecting!\nPlease check modem configuration."};
inline constexpr Text CallNotConnected{1643, "Disconnected"};
inline constexpr Text CallWasDisconnected{1651, "Line has been disconnected!"};
inline constexpr Text CallBusy{1652, "Busy!"};
inline constexpr Text ModemNeeded{1860,
                                  "You need at least one modem in the Windows configuration to use this function!"};
inline constexpr Text ModemNotFound{2063, "Modem not found in Windows system: %s"};
inline constexpr Text RemoteConnectionTopic{3467, "Remote_Connection"};

} // namespace text
