#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text NoActionLogs{1946, "No alarm action logfiles available"};
inline constexpr Text ActionLogTitle{1949, "Global alarm action status logfile"};
inline constexpr Text SelectActionLog{1950, "Select alarm action logfile"};
inline constexpr Text RemoveActionLogQuestion{1962, "Remove alarm action status logfile <%s> ?"};
inline constexpr Text NoAdminLog{2092, "No administrator logfile available!"};
inline constexpr Text AdminLogTitle{2093, "Administrator logfile"};
inline constexpr Text RemoveAdminLogQuestion{2094, "Remove logfile ?"};
inline constexpr Text SpecialInformationColumn{2122, "Special information"};
inline constexpr Text TopicActionLog{3404, "Global_email_and_sms_logfile"};
inline constexpr Text TopicAdminLog{3405, "Administrator_logfile"};
} // namespace text
