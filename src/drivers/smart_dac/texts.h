#pragma once

#include "drivers/kit/texts.h"

namespace text {
inline constexpr Text OldSetupNotEditable{
    3369, "This is an old setup and can not be edited. Please download setup into a new file."};
} // namespace text
