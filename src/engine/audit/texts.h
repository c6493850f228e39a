#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text CannotWriteAuditTrail{2438, "Cannot write to audittrail !!!"};
inline constexpr Text ProgramStartAction{3185, "ZELK Start"};
} // namespace text
