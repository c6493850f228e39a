#pragma once

#include "drivers/kit/ui/texts.h"
#include "drivers/smart_dac/texts.h"
#include "workbench/texts.h"

namespace text {
inline constexpr Text TopicSmartDac{3402, "SmartDac"};
} // namespace text
