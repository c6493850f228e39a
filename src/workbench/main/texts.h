#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text EventLogIsEmpty{1970, "No events available!"};
inline constexpr Text NoTextOutputChannel{3091, "No channel for text output activated!"};
inline constexpr Text PingTestLine{3577, "Ping test"};
inline constexpr Text ConnectionTestLine{3578, "TCP/IP connection test: "};
} // namespace text
