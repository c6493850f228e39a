#include "common/time/clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/automatic_actions.h"
#include "engine/hooks/web_notifications.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/alarms/monthly_lines.h"
#include "engine/project/alarms/sql_alarms.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/runtime/outputs.h"
#include "engine/settings/users/users.h"

#include <set>

namespace {

struct AcknowledgedLevel {
    Channel* channel = nullptr;
    int level = 0;
};

/// None when there is nothing to acknowledge, or the alarm's channel is gone.
std::optional<AcknowledgedLevel> MarkAcknowledged(CProject& project, AlarmChannelFinder& channels, int alarmId,
                                                  const AcknowledgeOptions& options, MonthlyLines& lines)
{
    std::scoped_lock lock(ChannelAlarmLock());
    ChannelAlarmInfo* alarm = FindCurrentAlarm(project, alarmId);
    if (!alarm || alarm->state == AckState::Acknowledged)
        return std::nullopt;
    alarm->state = AckState::Acknowledged;
    Channel* channel = channels.Find(*alarm);
    if (!channel)
        return std::nullopt;

    AlarmLevelState& state = channel->run.levels[alarm->level];
    const bool isLatest = state.alarmId == alarmId;
    if (isLatest)
        state.ackState = AckState::Acknowledged;
    state.raiseCount = 0;
    // The start of one that began in a gap has been corrected since, but its row has the former one.
    AddSqlAlarmRecord(project, *channel, alarm->level,
                      {isLatest ? state.raiseTime : alarm->cameTime, alarm->wentTime, alarm->limit, alarm->extremeValue,
                       GetLocalTimeSeconds(), options.userName ? *options.userName : GetCurrentUserName(),
                       options.userId ? *options.userId : GetUserId(), options.comment});
    if (channel->settings.levels[alarm->level].flags.Has(ALARM_FLAG_LOG)) {
        lines.Add(*channel, alarm->level,
                  {.kind = AlarmLineKind::Acknowledged,
                   .userName = options.userName,
                   .userId = options.userId,
                   .alarmId = alarmId});
    }
    return AcknowledgedLevel{channel, alarm->level};
}

void RunAcknowledgeActions(CProject& project, const std::vector<AcknowledgedLevel>& levels)
{
    for (const auto& [channel, level] : levels) {
        const AlarmLevelSettings& settings = channel->settings.levels[level];
        if (!settings.ackOutputName.isEmpty()) {
            Connected<AutomaticActions>().AddOutput(
                {settings.ackOutputName, static_cast<float>(settings.ackOutputDuration)}, true);
        }
    }
    UpdateAlarmOutputs(project);
    // The user would wait for a lost device once for each of its alarms.
    std::set<int> failedDevices;
    for (const auto& [channel, level] : levels) {
        if (!IsConfiguredDevice(channel->run.deviceIndex) || failedDevices.contains(channel->run.deviceIndex))
            continue;
        DeviceCommandBlock block(DEV_CMD_ALARM_ACK, channel->run.deviceIndex);
        block.parameter = channel->run.deviceInput;
        block.secondParameter = level;
        ProcessDeviceCommand(&project, block);
        if (block.status == DEV_STATUS_ERROR)
            failedDevices.insert(channel->run.deviceIndex);
    }
}

/// Ends the alarm, so that the alarm pass raises it again after the delay.
void ResetForRetrigger(Channel& channel, int level, MonthlyLines& lines)
{
    std::scoped_lock lock(ChannelAlarmLock());
    AlarmLevelFlags& flags = channel.settings.levels[level].flags;
    AlarmLevelState& state = channel.run.levels[level];
    if (!state.active) {
        ResetAlarmLevels(channel, nullptr, level);
        return;
    }
    const TimeValue now = GetLocalTimeSeconds();
    if (flags.Has(ALARM_FLAG_LOG)) {
        state.lastActiveTime = now;
        lines.Add(channel, level, {.kind = AlarmLineKind::Cleared});
    }
    if (flags.Has(ALARM_FLAG_DELAY_AFTER_ACK))
        flags.Set(ALARM_FLAG_ACK_DELAY_RUNNING);
    flags.Set(ALARM_FLAG_RETRIGGER_PENDING);
    state.conditionStart = now;
}

} // namespace

void AcknowledgeAlarms(CProject& project, std::span<const int> alarmIds, const AcknowledgeOptions& options)
{
    AlarmChannelFinder channels(project);
    MonthlyLines lines(project);
    std::vector<AcknowledgedLevel> levels;
    std::set<std::pair<const Channel*, int>> seen;
    for (const int alarmId : alarmIds) {
        const std::optional<AcknowledgedLevel> done = MarkAcknowledged(project, channels, alarmId, options, lines);
        if (done && seen.emplace(done->channel, done->level).second)
            levels.push_back(*done);
    }
    lines.Save();

    if (!levels.empty()) {
        if (options.runActions)
            RunAcknowledgeActions(project, levels);
        for (const auto& [channel, level] : levels) {
            if (channel->settings.levels[level].flags.Has(ALARM_FLAG_RETRIGGER_AFTER_ACK))
                ResetForRetrigger(*channel, level, lines);
        }
        lines.Save();
        Connected<MeasurementControl>().AlarmStateChanged(options.markBackupDue);
    }
    Connected<WebNotifications>().SetSessionUpdateFlags(WebUpdate::AlarmsAndOutputs);
}

void UpdateAlarmState(CProject& project, int alarmId, const AcknowledgeOptions& options)
{
    AcknowledgeAlarms(project, {&alarmId, 1}, options);
}
