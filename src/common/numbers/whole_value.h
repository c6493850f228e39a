#pragma once

#include "common/numbers/value_format.h"

/// As `FormatValueOrStatus`, for texts that leave the program: a large value keeps all its digits, whatever the width,
/// unless the flags ask for an exponent. Any thread.
ValueText FormatWholeValue(double value, unsigned status, int width, int precision, int flags = 0);
