#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CTInformation{2845, "Firmware:\t%08d\nSerial number:\t%08d"};
}
