#pragma once

#include "drivers/mx_mw/mx/texts.h"
#include "drivers/mx_mw/ui/texts.h"

namespace text {
inline constexpr Text NoMXFound{2646, "No MX instrument found in network!"};
inline constexpr Text ScanningNetwork{2647, "Scanning network..."};
inline constexpr Text SelectMXForAddress{2651, "Select MX for IP configuration"};
inline constexpr Text CardNotUsable{2652, "Card cannot be used (maybe unformatted)."};
inline constexpr Text MXInformation{2833, "Firmware:\t%08x\nSerial number:\t%s\nDual save:\t%s"};
inline constexpr Text Available{3190, "Available"};
} // namespace text
