#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotLoadGpibLibrary{1389,
                                            "Cannot load GPIB-32.DLL.\nPlease check GPIB software installation!\n"};
inline constexpr Text NoGpibBoard{1390, "No GPIB-board found!\nPlease check GPIB hardware and settings.\n"};
inline constexpr Text PortMessageCaption{1391, "System message"};
inline constexpr Text UnableToOpenCom{1725, "Unable to open COM"};
inline constexpr Text UnableToOpenSocket{1726, "Unable to open a socket!"};
inline constexpr Text TcpConnectError{1727, "TCP/IP Connect error!"};
} // namespace text
