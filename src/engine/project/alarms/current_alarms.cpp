#include "engine/project/alarms/current_alarms.h"

#include "engine/project/alarms/sql_alarms.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/settings/program/settings.h"

#include <algorithm>
#include <set>

namespace {

bool IsListed(const CProject& project, const Channel& channel, int level)
{
    return RunAllows(project, TestAction::AlarmMessages) &&
           channel.settings.levels[level].flags.Has(ALARM_FLAG_HAS_MESSAGE);
}

float ValueOrNotSet(AlarmValue value)
{
    return value.valid ? value.value : ValueNotSet;
}

/// What may leave a list that is too long, in this order.
enum class Removal {
    Settled,    ///< acknowledged and gone
    Superseded, ///< gone, and its level has come again since
    Acknowledged,
    Never ///< the last one of its level that somebody still has to see
};

std::vector<Removal> RankForRemoval(const std::vector<ChannelAlarmInfo>& list)
{
    std::vector<Removal> ranks(list.size());
    std::set<std::pair<int, int>> unacknowledgedLevels;
    for (std::size_t index = list.size(); index-- > 0;) {
        const ChannelAlarmInfo& alarm = list[index];
        if (alarm.state == AckState::Acknowledged) {
            ranks[index] = alarm.active ? Removal::Acknowledged : Removal::Settled;
        } else {
            const bool isLast = unacknowledgedLevels.emplace(alarm.channelId, alarm.level).second;
            ranks[index] = isLast || alarm.active ? Removal::Never : Removal::Superseded;
        }
    }
    return ranks;
}

void ResetLevel(AlarmLevelState& state)
{
    state.phase = AlarmPhase::Idle;
    state.outputs = {};
    state.ackState = AckState::None;
    state.active = false;
    state.raiseCount = 0;
    state.raiseTime = 0;
    state.lastActiveTime = 0;
    state.alarmId = -1;
    state.extremeValue = ValueNotSet;
    state.latchedType.reset();
}

} // namespace

int TakeAlarmId()
{
    static std::atomic<int> next = 1;
    return next++;
}

const ChannelAlarmInfo* FindCurrentAlarm(const CProject& project, int alarmId)
{
    if (alarmId < 0)
        return nullptr;
    // Ids ascend in the list of a local project; a remote view has them in the server's order.
    const std::vector<ChannelAlarmInfo>& list = project.alarms.current;
    const auto found = project.IsRemoteView()
                           ? std::find_if(list.begin(), list.end(),
                                          [&](const ChannelAlarmInfo& alarm) { return alarm.alarmId == alarmId; })
                           : std::partition_point(list.begin(), list.end(), [&](const ChannelAlarmInfo& alarm) {
                                 return alarm.alarmId < alarmId;
                             });
    return found != list.end() && found->alarmId == alarmId ? &*found : nullptr;
}

ChannelAlarmInfo* FindCurrentAlarm(CProject& project, int alarmId)
{
    return const_cast<ChannelAlarmInfo*>(FindCurrentAlarm(std::as_const(project), alarmId));
}

void AddCurrentAlarm(CProject& project, Channel& channel, int level)
{
    channel.settings.levels[level].flags.Clear(ALARM_FLAG_ENTRY_PENDING);
    if (!IsListed(project, channel, level))
        return;

    std::scoped_lock lock(ChannelAlarmLock());
    AlarmLevelState& state = channel.run.levels[level];
    state.ackState = AckState::Unacknowledged;
    state.alarmId = TakeAlarmId();
    project.alarms.current.push_back({.alarmId = state.alarmId,
                                      .channelId = channel.settings.uniqueId,
                                      .channelNumber = channel.number,
                                      .level = level,
                                      .cameTime = state.raiseTime,
                                      .state = AckState::Unacknowledged,
                                      .active = state.active,
                                      .limit = state.limit});
    AddSqlAlarmRecord(project, channel, level,
                      {state.raiseTime, state.lastActiveTime, state.limit, state.extremeValue});
}

void TrimCurrentAlarms(CProject& project)
{
    const auto capacity = static_cast<std::size_t>(std::max(Settings()->alarms.bufferEntries, 0));
    std::scoped_lock lock(ChannelAlarmLock());
    std::vector<ChannelAlarmInfo>& list = project.alarms.current;
    if (list.size() <= capacity)
        return;

    std::size_t excess = list.size() - capacity;
    const std::vector<Removal> ranks = RankForRemoval(list);
    std::vector<bool> leaves(list.size());
    for (const Removal rank : {Removal::Settled, Removal::Superseded, Removal::Acknowledged}) {
        for (std::size_t index = 0; index < list.size() && excess > 0; ++index) {
            if (ranks[index] == rank) {
                leaves[index] = true;
                --excess;
            }
        }
    }
    std::size_t kept = 0;
    for (std::size_t index = 0; index < list.size(); ++index) {
        if (!leaves[index])
            list[kept++] = list[index];
    }
    list.resize(kept);
}

void AddGapFilledCurrentAlarm(CProject& project, const GapFilledAlarm& alarm)
{
    const Channel* channel = project.channels.Find(alarm.channelNumber);
    if (!channel || !IsListed(project, *channel, alarm.level))
        return;

    std::scoped_lock lock(ChannelAlarmLock());
    project.alarms.current.push_back({.alarmId = TakeAlarmId(),
                                      .channelId = channel->settings.uniqueId,
                                      .channelNumber = channel->number,
                                      .level = alarm.level,
                                      .cameTime = alarm.start,
                                      .wentTime = alarm.end,
                                      .state = AckState::Unacknowledged,
                                      .limit = alarm.limit,
                                      .extremeValue = alarm.extremeValue,
                                      .gapFilled = true});
    TrimCurrentAlarms(project);
    AddSqlAlarmRecord(project, *channel, alarm.level, {alarm.start, alarm.end, alarm.limit, alarm.extremeValue});
    project.run.jobs.Set(ProjectJob::AlarmListChanged);
}

void ResetAlarmLevels(Channel& channel, const CProject* project, int level)
{
    std::scoped_lock lock(ChannelAlarmLock());
    for (int index = 0; index < AlarmLevelCount; ++index) {
        if (level != AllAlarmLevels && level != index)
            continue;
        AlarmLevelState& state = channel.run.levels[index];
        ResetLevel(state);
        if (project && index < StandardLevelCount) {
            state.limit = ValueOrNotSet(GetAlarmLimitValue(*project, channel, index));
            state.delay = ValueOrNotSet(GetAlarmLevelValue(*project, channel, index));
        }
    }
}

void ResetAlarmStates(CProject& project)
{
    constexpr ScanChannelInfo NoValue = ScanChannelInfo::WithStatus(ValueStatus::NoData);
    std::scoped_lock historyLock(project.history.lock);
    std::scoped_lock lock(ChannelAlarmLock());
    for (Channel& channel : project.channels) {
        ResetAlarmLevels(channel, &project);
        // Or the first alarm of a new measurement would wait for the delay after an earlier acknowledgement.
        for (AlarmLevelSettings& level : channel.settings.levels)
            level.flags.Clear(RunTimeLevelFlags);
        channel.run.current = NoValue;
        channel.run.previous = NoValue;
        channel.run.previousScanValue = NoValue;
        channel.run.lastSaved = NoValue;
        channel.run.scanValue.reset();
    }
    project.alarms.current.clear();
    project.alarms.summary.Store({});
    project.alarms.presentNow = false;
}

Channel* AlarmChannelFinder::Find(ChannelAlarmInfo& alarm)
{
    constexpr int Gone = 0;
    Channel* channel = m_project.channels.Find(alarm.channelNumber);
    if (alarm.channelNumber == Gone || (channel && channel->settings.uniqueId == alarm.channelId))
        return channel;

    if (m_numbersById.empty()) {
        for (const Channel& each : m_project.channels)
            m_numbersById.emplace(each.settings.uniqueId, each.number);
    }
    const auto found = m_numbersById.find(alarm.channelId);
    alarm.channelNumber = found != m_numbersById.end() ? found->second : Gone;
    return m_project.channels.Find(alarm.channelNumber);
}
