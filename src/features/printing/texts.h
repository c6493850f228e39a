#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text LoadPrintLayoutTitle{1454, "Load layout"};
inline constexpr Text GridDiscardChanges{1496, "Discard changes?"};
inline constexpr Text GridAlarms{2527, "Alarms"};
inline constexpr Text PrintLayoutCorrupt{2547, "Printer layout file is corrupt!"};
inline constexpr Text EventsFrame{2735, "Events"};
inline constexpr Text AuditTrailFrame{2875, "Audittrail"};
inline constexpr Text PrintLayoutNotLoaded{3086, "Unable to load print layout!"};
} // namespace text
