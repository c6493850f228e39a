#pragma once

#include "common/formula/upn.h"

// The results that the files of this folder give.

constexpr UpnValue ValidValue(double value)
{
    return {value, UpnStatus::Valid};
}

/// Shown as "no data".
inline constexpr UpnValue MissingValue{0, UpnStatus::Invalid};
/// Shown as a math error.
inline constexpr UpnValue FaultyValue{0, UpnStatus::Fault};
