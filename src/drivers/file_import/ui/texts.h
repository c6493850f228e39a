#pragma once

#include "common/text.h"
#include "workbench/texts.h"

namespace text {
inline constexpr Text SourceIdentifierColumn{2410, "Identifier"};
inline constexpr Text SourceChannelsColumn{3098, "Channels"};
inline constexpr Text SubfoldersColumn{3160, "SubDir"};
inline constexpr Text FileMaskColumn{3176, "Mask"};
} // namespace text
