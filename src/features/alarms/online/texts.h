#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text OnlineAlarmInactive{1658, "Inactive"};
inline constexpr Text OnlineAlarmActiveAck{1967, "Active+Ack"};
inline constexpr Text OnlineAlarmInactiveAck{1968, "Inactive+Ack"};
inline constexpr Text EnterAcknowledgeComment{2872, "Enter comment for acknowledged alarm"};
inline constexpr Text AcknowledgeAlarmQuestion{3003, "Acknowledge alarm?"};
inline constexpr Text AcknowledgeServerUnavailable{3172, "Alarm acknowledge is not possible! Server is not available."};
inline constexpr Text AcknowledgeCommentEmpty{3188, "There is no text defined!!!"};
inline constexpr Text AcknowledgeWithoutComment{3803, "Without comment!"};
inline constexpr Text AcknowledgeBack{3804, "Back"};
} // namespace text
