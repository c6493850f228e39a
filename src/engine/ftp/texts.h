#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AvailableFiles{1553, "Available files"};
inline constexpr Text Downloading{1794, "Downloading..."};
inline constexpr Text ReceivingServerInformation{3063, "Receiving information from server..."};
inline constexpr Text CheckFtpLogin{3370, "Device not ready. Please check also FTP login/password!"};
inline constexpr Text Uploading{3371, "Uploading..."};
} // namespace text
