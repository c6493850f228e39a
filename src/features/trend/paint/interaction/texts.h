#pragma once

#include "common/texts.h"

namespace text {
} // namespace text
