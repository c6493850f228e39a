#include "engine/project/change/alarm_level_changes.h"

#include "common/format.h"
#include "common/strings/stored_text.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_scripts.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/change/channel_prints.h"
#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/runtime/device_updates.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/settings/users/users.h"

namespace {

constexpr AlarmLevelFlag FlagOfBit[] = {ALARM_FLAG_DR,         ALARM_FLAG_AF,       ALARM_FLAG_LOG,
                                        ALARM_FLAG_SET_DEVICE, ALARM_FLAG_STOP_DAQ, ALARM_FLAG_START_AFTER_DELAY};

/// The byte before the value tells a server what it is.
enum class Tag : char16_t {
    Delay = 1,
    Flags = 2,
    Hysteresis = 3,
    ExtendedDelay = 4
};

template <class Change>
bool ChangeLevel(const AlarmLevelRef& target, int levelCount, Change change)
{
    Channel* channel = target.project.channels.Find(target.channel);
    if (!channel || target.level < 0 || target.level >= levelCount)
        return false;
    const AlarmLevelSettings before = channel->settings.levels[target.level];
    {
        const ConfigurationLock lock(target.project);
        change(*channel, channel->settings.levels[target.level]);
        ResolveAlarmReferences(*channel, target.project);
    }
    ChangeLevelInWorkingCopy(target.project, *channel, target.level, before);
    NoteChangedAlarmLevel(target.project, target.channel, target.level);
    return true;
}

bool TellServer(const AlarmLevelRef& target, const QString& value, int on = 0, int type = 0)
{
    const CProject& project = target.project;
    if (!project.IsRemoteView() || !target.tellsServer)
        return true;
    const LoginInfo user = GetLoginInfo();
    const QString line = QString(value).replace('\r', ' ').replace('\n', ' ');
    return Connected<RemoteClient>().ZClientSendMessage(
        project.remote.serverConnection, AlarmSettingMessage,
        {.projectGuid = project.settings.serverGuid,
         .text = FormatStored("%d,%d,%d,%d\n%s\n%s\n%s\n", target.channel, target.level, on, type, line, user.name,
                              user.userId)});
}

bool TellServer(const AlarmLevelRef& target, Tag tag, const QString& value)
{
    return TellServer(target, QChar(static_cast<char16_t>(tag)) + value);
}

template <class Change>
bool ChangeAndTell(const AlarmLevelRef& target, Tag tag, const QString& value, Change change)
{
    if (!ChangeLevel(target, StandardLevelCount, [&](Channel&, AlarmLevelSettings& level) { change(level); }))
        return false;
    TellServer(target, tag, value);
    return true;
}

/// Afterwards the alarm pass finds no alarm whose end it could log.
void EndAlarm(const CProject& project, Channel& channel, int level, AlarmLines& lines)
{
    const std::scoped_lock lock(ChannelAlarmLock());
    if (channel.run.levels[level].active && channel.settings.levels[level].flags.Has(ALARM_FLAG_LOG) &&
        !project.IsRemoteView())
        FormatChannelValueLine(lines, project, channel, level, {.kind = AlarmLineKind::Cleared});
    ResetAlarmLevels(channel, &project, level);
}

} // namespace

void ChangeLevelInWorkingCopy(const CProject& project, const Channel& channel, int level,
                              const AlarmLevelSettings& before)
{
    const std::shared_ptr<CProject> copy = project.edit.workingCopy.lock();
    Channel* const edited = FindInWorkingCopy(project, channel);
    if (!edited)
        return;
    const AlarmLevelSettings& now = channel.settings.levels[level];
    AlarmLevelSettings renumbered = now;
    if (const auto renumbering = FollowChannels(ChannelIds(project), *copy))
        RenumberLevelReferences(renumbered, *renumbering);
    AlarmLevelSettings& target = edited->settings.levels[level];
    const auto follow = [&](auto AlarmLevelSettings::*setting) {
        if (now.*setting != before.*setting)
            target.*setting = renumbered.*setting;
    };
    follow(&AlarmLevelSettings::enabled);
    follow(&AlarmLevelSettings::type);
    follow(&AlarmLevelSettings::valueText);
    follow(&AlarmLevelSettings::delayText);
    follow(&AlarmLevelSettings::hysteresis);
    follow(&AlarmLevelSettings::extendedDelay);
    for (const AlarmLevelFlag flag : FlagOfBit) {
        if (now.flags.Has(flag) != before.flags.Has(flag))
            target.flags.Assign(flag, now.flags.Has(flag));
    }
    NoteChangeOfBoth(project, channel);
}

void NoteChangedAlarmLevel(CProject& project, int channel, int level)
{
    if (!HasConnectedClients(project))
        return;
    const std::scoped_lock lock(AlarmChangeLock());
    project.alarms.changedLevels.push_back({channel, level});
}

bool ApiSetChannelAlarmValue(const AlarmLevelRef& target, int on, int type, const QString& text)
{
    CProject& project = target.project;
    AlarmLines lines;
    const auto change = [&](Channel& channel, AlarmLevelSettings& level) {
        if (on >= 0)
            level.enabled = on != 0;
        if (on == 0)
            EndAlarm(project, channel, target.level, lines);
        if (type >= 0 && type < AlarmTypeCount)
            level.type = static_cast<AlarmType>(type);
        if (const QString limit = text.section(';', 0, 0); !limit.isEmpty())
            level.valueText = limit;
    };
    if (!ChangeLevel(target, StandardLevelCount, change))
        return false;
    SaveAlarms(project, lines);
    if (!project.IsRemoteView() && !project.edit.isWorkingCopy)
        QueueLimitUpdate(project, *project.channels.Find(target.channel), target.level,
                         text.section(';', 1, 1).toInt() != 0 ? LimitUpdate::QueueOnly : LimitUpdate::SendNow);
    project.run.jobs.Set(ProjectJob::AlarmBandsChanged);
    return TellServer(target, text, on, type);
}

bool ApiSetChannelAlarmDelay(const AlarmLevelRef& target, const QString& delay)
{
    return ChangeAndTell(target, Tag::Delay, delay, [&](AlarmLevelSettings& level) { level.delayText = delay; });
}

bool ApiSetChannelAlarmHysteresis(const AlarmLevelRef& target, float hysteresis)
{
    return ChangeAndTell(target, Tag::Hysteresis, Format("%g", hysteresis),
                         [&](AlarmLevelSettings& level) { level.hysteresis = hysteresis; });
}

bool ApiSetChannelAlarmExtendedDelay(const AlarmLevelRef& target, const QString& text)
{
    return ChangeAndTell(target, Tag::ExtendedDelay, text, [&](AlarmLevelSettings& level) {
        const auto field = [fields = text.split(',')](int index) { return fields.value(index).toInt(); };
        level.extendedDelay = {.useEventControl = field(0) != 0,
                               .delaySeconds = field(2),
                               .eventKind = static_cast<AlarmEventKind>(field(3)),
                               .eventChannelIndex = std::max(field(1), 1) - 1,
                               .retriggerOnEvent = field(4) != 0,
                               .delayAction = static_cast<AlarmDelayAction>(field(5)),
                               .invertInput = field(6) != 0};
    });
}

QString ApiGetChannelAlarmExtendedDelay(const AlarmLevelSettings& level)
{
    const AlarmDelayInfo& delay = level.extendedDelay;
    return Format("%d,%d,%d,%d,%d,%d,%d", delay.useEventControl, delay.eventChannelIndex + 1, delay.delaySeconds,
                  delay.eventKind, delay.retriggerOnEvent, delay.delayAction, delay.invertInput);
}

bool ApiSetChannelAlarmFlags(const AlarmLevelRef& target, int bits)
{
    const auto change = [&](Channel&, AlarmLevelSettings& level) {
        for (int bit = 0; bit < std::ssize(FlagOfBit); ++bit) {
            if (FlagOfBit[bit] != ALARM_FLAG_SET_DEVICE || target.level < StandardLevelCount)
                level.flags.Assign(FlagOfBit[bit], bits >> bit & 1);
        }
        UpdateSetDeviceFlag(target.project);
    };
    return ChangeLevel(target, AlarmLevelCount, change) && TellServer(target, Tag::Flags, QString::number(bits));
}

int ApiGetChannelAlarmFlags(const AlarmLevelSettings& level)
{
    int bits = 0;
    for (int bit = 0; bit < std::ssize(FlagOfBit); ++bit)
        bits |= level.flags.Has(FlagOfBit[bit]) << bit;
    return bits;
}
