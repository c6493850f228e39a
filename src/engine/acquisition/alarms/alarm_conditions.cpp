#include "engine/acquisition/alarms/alarm_conditions.h"

#include "common/format.h"
#include "common/log/log.h"
#include "engine/acquisition/alarms/alarm_bands.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/value_distance.h"
#include "engine/project/model/project.h"

#include <cmath>

namespace {

/// Null for a channel that has no device.
const DeviceInterfaceData* ConfiguredDeviceOf(const Channel& channel)
{
    return IsConfiguredDevice(channel.run.deviceIndex) ? &GetDevice(channel.run.deviceIndex) : nullptr;
}

/// An invalid value raises ERR and ND only when the device has answered; its own failure is the matter of DEVERR.
bool TestDataError(const Channel& channel, int level, const DeviceInterfaceData& device)
{
    const AlarmType type = channel.settings.levels[level].type;
    const ScanChannelInfo value = channel.run.current;
    const bool answered = device.lastStatus == DEV_STATUS_CONTINUE;
    const bool noData = value.Status() == ValueStatus::NoData;
    const bool applies = noData ? type == ALARM_TYPE_ND : type == ALARM_TYPE_ERR;
    if (TraceLevel() == TraceLevelOff)
        return applies && answered;

    if (answered) {
        WriteTrace(Format("Alarm data error: %d,%d,%d,%d,%d", channel.number, level, value.status, type,
                          channel.run.deviceIndex));
    }
    if (applies && noData) {
        WriteTrace(QStringLiteral("Check no data alarm"));
        WriteTrace(answered ? QStringLiteral("No data alarm") : QStringLiteral("Device error2"));
    } else if (applies) {
        WriteTrace(QStringLiteral("Check data error"), device.name);
        if (!answered)
            WriteTrace(QStringLiteral("Device error"), device.name);
    }
    return applies && answered;
}

bool TestInvalidValue(const Channel& channel, int level)
{
    const DeviceInterfaceData* device = ConfiguredDeviceOf(channel);
    if (device && TestDataError(channel, level, *device))
        return true;
    const AlarmType type = channel.settings.levels[level].type;
    switch (channel.run.current.Status()) {
    case ValueStatus::Overflow:
        return type == ALARM_TYPE_OFL || type == ALARM_TYPE_H_OFL;
    case ValueStatus::Underflow:
        return type == ALARM_TYPE_UFL || type == ALARM_TYPE_L_UFL;
    default:
        return false;
    }
}

/// What a type compares with its limit; none when that is not known. The rounding is that of the value itself.
std::optional<ValueDistance> ComparedValue(const ChannelRunState& run, AlarmType type)
{
    const auto distanceTo = [&](ScanChannelInfo other) {
        return other.IsValid() ? std::optional(ValueDistance::Between(run.current.value, other.value)) : std::nullopt;
    };
    if (type == ALARM_TYPE_DH || type == ALARM_TYPE_DL)
        return distanceTo(run.previous);
    if (type == ALARM_TYPE_DHS || type == ALARM_TYPE_DLS)
        return distanceTo(run.lastSaved);
    return ValueDistance{run.current.value, 0};
}

bool IsHeld(const AlarmLevelSettings& settings, const AlarmLevelState& state)
{
    return state.active && settings.flags.Has(ALARM_FLAG_HOLD_ON_INVALID);
}

bool TestLimit(CProject& project, Channel& channel, int level)
{
    const AlarmLevelSettings& settings = channel.settings.levels[level];
    AlarmLevelState& state = channel.run.levels[level];
    state.previousLimit = state.limit;
    const AlarmValue limit = GetAlarmLimitValue(project, channel, level);
    if (!limit.valid)
        return IsHeld(settings, state);
    state.limit = limit.value;
    if (state.limit != state.previousLimit)
        NoteDeviceLimitChange(project, settings);

    std::optional<ValueDistance> value = ComparedValue(channel.run, settings.type);
    if (!value)
        return false;
    const double hysteresis = state.active ? std::max(settings.hysteresis, 0.0f) : 0;
    // Then the limit is a sum of rounded numbers as well.
    if (hysteresis > 0)
        value->rounding += ValueDistance::Between(limit.value, settings.hysteresis).rounding;
    if (IsHighAlarmType(settings.type))
        return value->Reaches(limit.value - hysteresis);
    return IsLowAlarmType(settings.type) && !value->Exceeds(limit.value + hysteresis);
}

bool IsStartingEdge(AlarmEventKind kind, bool before, bool now)
{
    if (before == now)
        return false;
    return kind == AlarmEventKind::BothEdges || kind == (now ? AlarmEventKind::Rising : AlarmEventKind::Falling);
}

} // namespace

void NoteDeviceLimitChange(CProject& project, const AlarmLevelSettings& settings)
{
    if (settings.flags.Has(ALARM_FLAG_SET_DEVICE) && project.run.condition.Has(ProjectState::SetsDeviceAlarms))
        project.run.jobs.Set(ProjectJob::SendLimitsToDevices);
}

bool TestAlarmCondition(CProject& project, double curveSeconds, Channel& channel, int level)
{
    const AlarmLevelSettings& settings = channel.settings.levels[level];
    if (settings.type == ALARM_TYPE_DEVERR) {
        if (const DeviceInterfaceData* device = ConfiguredDeviceOf(channel))
            return device->lastStatus == DEV_STATUS_ERROR;
    }
    const bool valid = channel.run.current.IsValid();
    const bool held = !valid && IsHeld(settings, channel.run.levels[level]);
    if (level >= UpperBandLevel)
        return TestAlarmBand(project, curveSeconds, channel, settings.type) || held;
    return valid ? TestLimit(project, channel, level) : held || TestInvalidValue(channel, level);
}

bool TestEventDelay(const CProject& project, Channel& channel, int level, TimeValue scanTime)
{
    const AlarmDelayInfo& delay = channel.settings.levels[level].extendedDelay;
    const Channel* source = delay.useEventControl ? project.channels.Find(delay.eventChannelIndex + 1) : nullptr;
    if (!source)
        return false;

    TimeValue& start = channel.run.levels[level].eventDelayStart;
    if (source->run.current.IsValid()) {
        const bool on = (source->run.current.value > 0) != delay.invertInput;
        const bool wasOn = (source->run.previous.value > 0) != delay.invertInput;
        if (delay.delayAction == AlarmDelayAction::Suspend)
            return on;
        const bool mayStart = (start == 0 || delay.retriggerOnEvent) && source->run.previous.IsValid();
        if (delay.eventKind == AlarmEventKind::High ? on : mayStart && IsStartingEdge(delay.eventKind, wasOn, on))
            start = scanTime;
    }
    if (start != 0 && scanTime < start + delay.delaySeconds)
        return true;
    start = 0;
    return false;
}
