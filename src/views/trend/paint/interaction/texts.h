#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CommentHeading{1493, "Comment"};
inline constexpr Text TagHeading{1494, "Tag"};
} // namespace text
