#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text MetisInformation{2876, "Device type:\t%d\nRevision:        \t%d\nSerial number:\t%d"};
}
