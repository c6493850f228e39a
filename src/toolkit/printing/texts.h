#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text PrintingTopic{24155, "printing"};
} // namespace text
