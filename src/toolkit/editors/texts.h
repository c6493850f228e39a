#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text GridDiscardChanges{1496, "Discard changes?"};
inline constexpr Text BeforeCurrentPage{2862, "Before current page"};
inline constexpr Text AfterCurrentPage{2863, "After current page"};
} // namespace text
