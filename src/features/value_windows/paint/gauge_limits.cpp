#include "features/value_windows/paint/gauge_limits.h"

#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel.h"

namespace {

bool HasScaleLimit(const AlarmLevelSettings& level)
{
    return level.enabled && (level.type == ALARM_TYPE_H || level.type == ALARM_TYPE_L ||
                             level.type == ALARM_TYPE_H_OFL || level.type == ALARM_TYPE_L_UFL);
}

} // namespace

void SetBarGaugeAlarmBands(BarGauge& gauge, const CProject& project, const Channel& channel)
{
    for (int index = 0; index < StandardLevelCount; ++index) {
        const AlarmLevelSettings& level = channel.settings.levels[index];
        if (!HasScaleLimit(level))
            continue;
        const AlarmValue limit = GetAlarmLimitValue(project, channel, index);
        gauge.marks[index] = {limit.valid, limit.value, level.colour, FormatAlarmName(channel, index)};
    }
}

void SetMeterAlarmBands(AnalogMeter& meter, const CProject& project, const Channel& channel)
{
    using Kind = AnalogMeterAlarmInfo::Kind;
    for (int index = 0; index < StandardLevelCount; ++index) {
        const AlarmLevelSettings& level = channel.settings.levels[index];
        if (const AlarmValue limit = GetAlarmLimitValue(project, channel, index); limit.valid && HasScaleLimit(level))
            meter.alarmLimits.push_back({limit.value, level.colour, FormatAlarmName(channel, index),
                                         IsHighAlarmType(level.type) ? Kind::Upper : Kind::Lower});
    }
}
