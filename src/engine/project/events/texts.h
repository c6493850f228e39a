#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text NewChannelEvent{1623, "New event"};
inline constexpr Text EventFileInUse{3378, "File is in use by another user!"};
} // namespace text
