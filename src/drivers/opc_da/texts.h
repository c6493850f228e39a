#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text RemoteServer{2052, "Remote"};
inline constexpr Text StartingOpcServer{2537, "Starting OPC server..."};
inline constexpr Text NoOpcServerFound{3107, "No registered OPC-Server found"};
} // namespace text
