#pragma once

#include "common/text.h"

namespace text {
} // namespace text
