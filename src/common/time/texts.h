#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text DurationDays{1697, "days"};
inline constexpr Text MonthNames{3342, "Jan;Feb;Mar;Apr;May;Jun;Jul;Aug;Sep;Oct;Nov;Dec"};
} // namespace text
