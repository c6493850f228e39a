#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text InterfacePort{1392, "Port"};
inline constexpr Text InterfaceAddress{1393, "Address"};
inline constexpr Text SpecifierAlreadyUsed{1448, "The specifier is already used by another instrument!"};
inline constexpr Text PortAlreadyUsed{1449, "The port is already used by another instrument!"};
inline constexpr Text SecondaryAddressAlreadyUsed{1450, "The secondary address is already use by another instrument!"};
inline constexpr Text ProgramModuleAddress{1568, "This will program a new ip address to the ethernet module!!!"};
inline constexpr Text LoadSetupTitle{2412, "Load setup"};
inline constexpr Text InsertLinesAt{2413, "Insert lines (position,count)"};
inline constexpr Text ReadChannelsTab{2497, "Read channels"};
inline constexpr Text ReceivingSetup{1582, "Receiving setup..."};
inline constexpr Text DeactivateInterfaceUser{2749, "The interface is used by %s!\nDeactivate this device ?"};
inline constexpr Text TopicInterfaceSelection{3450, "Interface_selection"};
inline constexpr Text TopicAdam6000{3395, "Adam_6000"};
} // namespace text
