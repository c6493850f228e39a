#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text FileWasModified{2437, "!! CRC error. The file has been modified !!"};
} // namespace text
