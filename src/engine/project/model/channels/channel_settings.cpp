#include "engine/project/model/channels/channel_settings.h"

std::array<AlarmLevelSettings, AlarmLevelCount> DefaultAlarmLevels()
{
    std::array<AlarmLevelSettings, AlarmLevelCount> levels;
    int priority = 0;
    for (AlarmLevelSettings& level : levels)
        level.priority = ++priority;
    return levels;
}
