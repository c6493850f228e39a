#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text EventLogTitle{1667, "Event logfile"};
inline constexpr Text RemoveEventLogQuestion{1961, "Remove user event logfile?"};
inline constexpr Text UserIdColumn{2483, "User-ID"};
inline constexpr Text TopicEventLog{3457, "Message_Window"};
} // namespace text
