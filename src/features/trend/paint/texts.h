#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotCreateMetafile{1649, "Cannot create meta file!\nMaybe file in use."};
inline constexpr Text ReferenceFileNotFound{1786, "Reference file not found!"};
} // namespace text
