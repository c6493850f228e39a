#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotConnectToOpcServer{1829, "Cannot connect to OPC server!"};
inline constexpr Text TagsNotSupportedByOpcServer{1852, "Tags not supported by OPC-Server:"};
inline constexpr Text ChannelConfigurationModified{2505, "Channel configuration modified"};
} // namespace text
