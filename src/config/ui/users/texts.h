#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text EnterUserGroupName{1355, "Enter group name"};
} // namespace text
