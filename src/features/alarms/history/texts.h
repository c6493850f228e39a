#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AcknowledgeInOnlineWindow{3530,
                                                "The following alarm must be acknowledged in the online alarm window"};
} // namespace text
