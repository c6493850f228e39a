#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text SystemReportQuestion{
    3273, "This start the Microsoft Information system. Its results are written "
          "into the ZELK working directory. This function needs several minutes to run!"};
} // namespace text
