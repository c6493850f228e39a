#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "common/numbers/number_text.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/change/alarm_level_changes.h"
#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/runtime/runtime_support.h"
#include "features/alarms/online/server_alarms.h"
#include "features/scripting/methods/edited_projects.h"
#include "features/scripting/script_runner.h"

namespace {

/// Scripts name it by two numbers that count from 1.
struct ChannelLevel {
    CProject& project;
    Channel& channel;
    int index;

    AlarmLevelSettings& Settings() const { return channel.settings.levels[index]; }
};

} // namespace

template <>
struct ScriptParameter<ChannelLevel> {
    static constexpr int Arguments = 2;
    static std::optional<ChannelLevel> Read(ScriptCall& call)
    {
        Channel* channel = call.NextChannel();
        const int level = call.Next<int>();
        if (!channel || level < 1 || level > AlarmLevelCount)
            return std::nullopt;
        return ChannelLevel{*call.Project(), *channel, level - 1};
    }
};

namespace script {

namespace {

template <class Result, auto Field>
Result Get(ChannelLevel level)
{
    return static_cast<Result>(level.Settings().*Field);
}

float GetChannelAlarmValue(ChannelLevel level)
{
    return GetAlarmLimitValue(level.project, level.channel, level.index).value;
}

QString GetChannelAlarmExtendedDelay(ChannelLevel level)
{
    return ApiGetChannelAlarmExtendedDelay(level.Settings());
}

int GetChannelAlarmFlags(ChannelLevel level)
{
    return ApiGetChannelAlarmFlags(level.Settings());
}

int GetChannelAlarmStatus(ChannelLevel level)
{
    enum {
        Quiet,
        Active,
        Acknowledged,
        GoneUnacknowledged
    };
    const std::scoped_lock lock(ChannelAlarmLock());
    const AlarmLevelState& state = level.channel.run.levels[level.index];
    if (state.active)
        return state.ackState == AckState::Acknowledged ? Acknowledged : Active;
    return state.ackState == AckState::Unacknowledged ? GoneUnacknowledged : Quiet;
}

/// Scripts name other channels by the project's numbers, which they may not have in the window's copy.
void ChangeByProjectNumbers(const CProject& project, const CProject& copy, AlarmLevelSettings& level,
                            const std::function<void()>& change)
{
    const auto toCopy = FollowChannels(ChannelIds(project), copy);
    const auto toProject = FollowChannels(ChannelIds(copy), project);
    if (!toCopy || !toProject)
        return change();
    const AlarmLevelSettings before = level;
    RenumberLevelReferences(level, *toProject);
    const AlarmLevelSettings unchanged = level;
    change();
    AlarmLevelSettings changed = level;
    RenumberLevelReferences(changed, *toCopy);
    const auto settle = [&](auto AlarmLevelSettings::*setting) {
        level.*setting = level.*setting == unchanged.*setting ? before.*setting : changed.*setting;
    };
    settle(&AlarmLevelSettings::valueText);
    settle(&AlarmLevelSettings::delayText);
    settle(&AlarmLevelSettings::extendedDelay);
}

/// The result is that for the script project.
bool ChangeLevel(const ChannelLevel& level, const std::function<bool(const AlarmLevelRef&)>& change)
{
    bool done = false;
    ChangeWithWorkingCopy(level.project, level.channel, [&](CProject& project, Channel& channel) {
        ChangeByProjectNumbers(level.project, project, channel.settings.levels[level.index], [&] {
            done = change({project, channel.number, level.index, !project.edit.isWorkingCopy});
        });
    });
    return done;
}

bool SetChannelAlarmValue2(ChannelLevel level, int on, int type, const QString& limit)
{
    return ChangeLevel(level,
                       [&](const auto& target) { return ApiSetChannelAlarmValue(target, on, IndexOf(type), limit); });
}

bool SetChannelAlarmValue(ChannelLevel level, int on, int type, float limit)
{
    return SetChannelAlarmValue2(level, on, type, FloatToString(limit));
}

template <class Value, auto Setter>
bool Set(ChannelLevel level, Value value)
{
    return ChangeLevel(level, [&](const AlarmLevelRef& target) { return Setter(target, value); });
}

/// As scripts have always known it: 1 for a local project whatever happened, and for a remote one 0 on success.
int SetChannelAlarmFlags(CProject& project, int number, int level, int bits)
{
    Channel* channel = project.channels.Find(number);
    const bool done = channel && Set<int, ApiSetChannelAlarmFlags>({project, *channel, IndexOf(level)}, bits);
    return project.IsRemoteView() && done ? 0 : 1;
}

int GetChannelAlarmAction(ChannelLevel level, int slot)
{
    return slot >= 1 && slot <= ActionsPerLevel ? level.Settings().actions[slot - 1] : 0;
}

/// Always 0, as scripts have always known it.
int SetChannelAlarmAction(ChannelLevel level, int slot, int action)
{
    ChangeWithWorkingCopy(level.project, level.channel, [&](CProject& project, Channel& channel) {
        if (slot < 1 || slot > ActionsPerLevel || action < 1 || action > std::ssize(project.settings.alarms.actions))
            return;
        const ConfigurationLock lock(project);
        channel.settings.levels[level.index].actions[slot - 1] = action - 1;
        UpdateLevelActionFlags(channel, project, level.index);
    });
    return 0;
}

bool SimulateChannelAlarm(ChannelLevel level, int)
{
    level.Settings().flags.Set(ALARM_FLAG_SIMULATE);
    return true;
}

/// The alarms of a view are its server's, which has the outputs, files and database that belong to them.
bool AcknowledgeOnServer(const CProject& view, std::span<const ChannelAlarmInfo> alarms)
{
    std::vector<ServerAlarmId> named;
    for (const ChannelAlarmInfo& alarm : alarms) {
        if (alarm.state != AckState::Acknowledged)
            named.push_back({view.remote.serverConnection, view.settings.serverGuid, alarm.channelNumber, alarm.level,
                             alarm.alarmId});
    }
    return named.empty() || Connected<ServerAlarms>().ZClientAckAlarm(named, {});
}

/// 0 stands for every channel, level or time.
bool AckChannelAlarm(CProject& project, int channel, int level, OleDate time, const QString&, int)
{
    if (level > AlarmLevelCount)
        return false;
    std::vector<ChannelAlarmInfo> alarms;
    {
        const std::scoped_lock lock(ChannelAlarmLock());
        for (const ChannelAlarmInfo& alarm : project.alarms.current) {
            if ((channel == 0 || channel == alarm.channelNumber) && (level == 0 || level == alarm.level + 1) &&
                (time.days == 0 || time.Clock() == std::floor(alarm.cameTime)))
                alarms.push_back(alarm);
        }
    }
    if (project.IsRemoteView())
        return AcknowledgeOnServer(project, alarms);
    std::vector<int> alarmIds;
    std::ranges::transform(alarms, std::back_inserter(alarmIds), &ChannelAlarmInfo::alarmId);
    const LoginInfo user = ScriptRunner::Running().GetActor();
    AcknowledgeAlarms(project, alarmIds, {.userName = user.name, .userId = user.userId});
    return true;
}

Flags<AlarmSummary> SummaryOf(const AlarmLevelState& state)
{
    using enum AlarmSummary;
    if (state.ackState == AckState::Acknowledged)
        return state.active ? ActiveAcknowledged : GoneAcknowledged;
    if (state.active)
        return ActiveUnacknowledged;
    return state.ackState == AckState::Unacknowledged ? GoneUnacknowledged : Flags<AlarmSummary>();
}

vbs::Value GetAlarmField(CProject& project, int flags)
{
    std::vector<int> numbers;
    const std::scoped_lock lock(ChannelAlarmLock());
    for (const Channel& channel : project.channels) {
        Flags<AlarmSummary> summary;
        for (int level = 0; level < AlarmLevelCount; ++level) {
            if (channel.settings.levels[level].enabled)
                summary.Set(SummaryOf(channel.run.levels[level]));
        }
        if (summary.HasAny(Flags<AlarmSummary>::FromRaw(flags)))
            numbers.push_back(channel.number);
    }
    return ScriptArray(numbers);
}

vbs::Value GetAlarmActionField(CProject& project, int)
{
    const std::vector<AlarmActionInfo>& actions = project.settings.alarms.actions;
    QStringList lines;
    for (int index = 0; index < std::ssize(actions); ++index)
        lines += FormatAlarmActionText(actions, index, ActionTextMode::Full);
    return ScriptArray(lines);
}

using L = AlarmLevelSettings;

constexpr ScriptMethod Table[] = {
    Method<Get<bool, &L::enabled>>("GetChannelAlarmOn"),
    Method<Get<int, &L::type>>("GetChannelAlarmType"),
    Method<Get<int, &L::colour>>("GetChannelAlarmColor"),
    Method<Get<int, &L::priority>>("GetChannelAlarmPriority"),
    Method<Get<float, &L::hysteresis>>("GetChannelAlarmHysteresis"),
    Method<Get<QString, &L::delayText>>("GetChannelAlarmDelay"),
    Method<Get<QString, &L::valueText>>("GetChannelAlarmValue2"),
    Method<Set<QString, ApiSetChannelAlarmDelay>>("SetChannelAlarmDelay"),
    Method<Set<QString, ApiSetChannelAlarmExtendedDelay>>("SetChannelAlarmExtendedDelay"),
    Method<Set<float, ApiSetChannelAlarmHysteresis>>("SetChannelAlarmHysteresis"),
    SCRIPT_METHOD_OR(GetChannelAlarmValue, NoValue),
    SCRIPT_METHOD(GetChannelAlarmExtendedDelay),
    SCRIPT_METHOD(GetChannelAlarmFlags),
    SCRIPT_METHOD(GetChannelAlarmStatus),
    SCRIPT_METHOD(SetChannelAlarmValue),
    SCRIPT_METHOD(SetChannelAlarmValue2),
    SCRIPT_METHOD(SetChannelAlarmFlags),
    SCRIPT_METHOD(GetChannelAlarmAction),
    SCRIPT_METHOD(SetChannelAlarmAction),
    SCRIPT_METHOD(SimulateChannelAlarm),
    SCRIPT_METHOD(AckChannelAlarm),
    SCRIPT_METHOD(GetAlarmField),
    SCRIPT_METHOD(GetAlarmActionField),
};

} // namespace

ScriptMethods AlarmMethods()
{
    return Table;
}

} // namespace script
