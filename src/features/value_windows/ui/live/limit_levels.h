#pragma once

#include "engine/project/model/channels/alarm_level.h"

/// Whether the level is on and limits the value itself, so that it has a place on the channel's scale.
inline bool HasScaleLimit(const AlarmLevelSettings& level)
{
    return level.enabled && (level.type == ALARM_TYPE_H || level.type == ALARM_TYPE_L ||
                             level.type == ALARM_TYPE_H_OFL || level.type == ALARM_TYPE_L_UFL);
}
