#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text InsertGroupTip{33034, "Insert new group"};
inline constexpr Text InsertChannelsTip{33035, "Insert new channel"};
inline constexpr Text RemoveGroupTip{33036, "Remove group and all sub groups"};
inline constexpr Text RemoveChannelsTip{33038, "Remove (some) channels from group"};
inline constexpr Text RemoveAllChannelsTip{33040, "Remove all channels from this group"};
inline constexpr Text RenameGroupTip{33104, "Rename group"};
} // namespace text
