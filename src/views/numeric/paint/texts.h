#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text RecordModified{1834, "!!Data modified!!"};
}
