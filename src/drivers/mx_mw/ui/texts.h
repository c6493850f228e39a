#pragma once

#include "drivers/kit/ui/texts.h"
#include "drivers/mx_mw/texts.h"
#include "workbench/texts.h"

namespace text {
inline constexpr Text SelectRelays{2628, "Select relays"};
inline constexpr Text CardFormatted{2653, "Formatting successful"};
inline constexpr Text CardWillBeErased{2654, "This will delete all data on memory card!!!"};
inline constexpr Text FirmwareAndSerial{2893, "Firmware:\t%g\nSerial number:\t%s"};
inline constexpr Text OnlyOneRelay{2901, "Only one relay can be selected!"};
inline constexpr Text AcquisitionStart{3243, "DAQ Start"};
inline constexpr Text AcquisitionStop{3244, "DAQ Stop"};
inline constexpr Text TopicMXMW{3398, "MX100_MW100"};
} // namespace text
