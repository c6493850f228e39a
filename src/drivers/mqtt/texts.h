#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text DuplicatedReadChannelName{3385, "Line %d: Duplicated read channel name <%s>"};
inline constexpr Text DuplicatedWriteChannelName{3386, "Line %d: Duplicated write channel name <%s>"};
inline constexpr Text ArrayChannelNameTooLong{
    3387, "Line %d: Channel name <%s> too long for array variable! Index is added automatically and needs space."};
} // namespace text
