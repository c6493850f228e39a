#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text AlarmLogTitle{1666, "Alarm logfile"};
inline constexpr Text GlobalAlarmLogTitle{1855, "Global alarm logfile"};
inline constexpr Text RemoveAlarmLogQuestion{1856, "This will REMOVE the ALARM LOGFILE of the project !!!"};
inline constexpr Text RemoveGlobalAlarmFileQuestion{1858, "This will REMOVE the GLOBAL ALARM FILE <%s> !!!"};
inline constexpr Text NoGlobalAlarms{1963, "No global alarm messages available !"};
inline constexpr Text NoProjectAlarms{1964, "No project alarms available !"};
inline constexpr Text SelectGlobalAlarmFile{1965, "Select global alarm file"};
inline constexpr Text AcknowledgeColumn{2871, "Acknowledge"};
inline constexpr Text SelectAlarmDisplay{3390, "Select display of alarms"};
inline constexpr Text AllAlarmsButton{3391, "All alarms"};
inline constexpr Text TopicAlarmLog{3409, "Alarm_Logfile"};
inline constexpr Text TopicGlobalAlarmLog{3410, "Global_Alarm_Logfile"};
inline constexpr Text PeakValueColumn{3574, "Peak value"};
} // namespace text
