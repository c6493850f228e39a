#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text OnlineAlarmUserEvent{1626, "Input user event"};
inline constexpr Text OnlineAlarmInactive{1658, "Inactive"};
inline constexpr Text OnlineAlarmLevel{1717, "Level"};
inline constexpr Text OnlineAlarmActiveAck{1967, "Active+Ack"};
inline constexpr Text OnlineAlarmInactiveAck{1968, "Inactive+Ack"};
inline constexpr Text OnlineAlarmEventNotSaved{2672, "Unable to save event!"};
inline constexpr Text EnterAcknowledgeComment{2872, "Enter comment for acknowledged alarm"};
inline constexpr Text AcknowledgeAlarmQuestion{3003, "Acknowledge alarm?"};
inline constexpr Text AcknowledgeServerUnavailable{3172, "Alarm acknowledge is not possible! Server is not available."};
inline constexpr Text AcknowledgeCommentEmpty{3188, "There is no text defined!!!"};
inline constexpr Text AcknowledgeWithoutComment{3803, "Without comment!"};
inline constexpr Text AcknowledgeBack{3804, "Back"};
} // namespace text
