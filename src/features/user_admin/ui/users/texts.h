#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text TopicPasswords{3432, "Passwords"};
inline constexpr Text TopicUsers{3440, "Users"};
inline constexpr Text TopicAdmin{3441, "Admin"};
} // namespace text
