#pragma once

#include "engine/project/model/channels/alarm_level.h"
#include "engine/project/model/settings/alarm_action.h"

#include <QStringList>

// What the alarm dialogs share.

/// The control ids of one column, by level or by action slot.
using StandardLevelIds = std::array<int, StandardLevelCount>;
using LevelIds = std::array<int, AlarmLevelCount>;
using ActionSlotIds = std::array<int, ActionsPerLevel>;

inline constexpr StandardLevelIds IdLevelType{3258, 3259, 3262, 3263, 3278, 3291, 3301, 3306};
inline constexpr StandardLevelIds IdLevelValue{3260, 3261, 3264, 3265, 3279, 3293, 3302, 3307};
inline constexpr LevelIds IdLevelDelay{3541, 3542, 3544, 3546, 3135, 3136, 3137, 3138, 3139, 3140, 3141};
inline constexpr ActionSlotIds IdSlotAction{3274, 3275, 3276, 3278, 3280};

/// The name of every alarm type, in the order of their numbers.
QStringList AlarmTypeChoices(QString (*nameOf)(AlarmType));
QStringList AlarmActionChoices(const std::vector<AlarmActionInfo>& actions, ActionTextMode mode);

/// A typed limit or delay as it is checked and stored: without leading blanks, in upper case.
QString NormalizeAlarmValueText(const QString& typed);
QString InvalidAlarmValueMessage(int level);
QString InvalidAlarmDelayMessage(int level);
