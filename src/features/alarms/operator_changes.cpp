#include "features/alarms/operator_changes.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/change/alarm_level_changes.h"
#include "engine/project/change/texts.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/runtime/device_updates.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/settings/users/users.h"

namespace {

bool NormalizeText(const CProject& project, std::optional<QString>& text)
{
    if (text)
        text = text->trimmed().toUpper();
    if (text && text->isEmpty())
        text.reset();
    return !text || ValidateAlarmValueText(project, *text);
}

/// One that was off may name a channel that is gone. It would never raise its alarm.
bool LacksLimit(const Channel& channel, int level, const AlarmLevelChanges& wanted)
{
    return wanted.enabled.value_or(false) && !wanted.valueText && channel.prepared.levels[level].limit.index < 0 &&
           AlarmTypeTakesValue(wanted.type.value_or(channel.settings.levels[level].type));
}

/// Returns a line for each difference.
QStringList ChangeLevel(CProject& project, Channel& channel, int level, const AlarmLevelChanges& wanted)
{
    QStringList lines;
    const auto change = [&](auto& value, const auto& wish, const Text& line, const auto& show) {
        if (!wish || *wish == value)
            return;
        lines += Format(line, channel.number, level + 1, show(*wish), show(value));
        value = *wish;
    };
    const ConfigurationLock lock(project);
    AlarmLevelSettings& settings = channel.settings.levels[level];
    const AlarmLevelSettings before = settings;
    change(settings.enabled, wanted.enabled, text::LevelSwitchChanged, OnOffText);
    change(settings.type, wanted.type, text::LevelTypeChanged, AlarmTypeShortName);
    change(settings.valueText, wanted.valueText, text::LevelValueChanged, std::identity());
    change(settings.delayText, wanted.delayText, text::LevelDelayChanged, std::identity());
    if (!lines.isEmpty()) {
        ResolveAlarmReferences(channel, project);
        ChangeLevelInWorkingCopy(project, channel, level, before);
    }
    return lines;
}

/// What is sent on a line that is down just now may still arrive after the user has been told that it failed.
bool AnswersNow(const CProject& view)
{
    return Connected<RemoteClient>().ZClientSendMessage(view.remote.serverConnection, ZSERV_MSG_KEEP_ALIVE);
}

/// The server saves once, after the last of them. False when it was not reached.
bool SendToServer(const CProject& view, const Channel& channel, int level, const AlarmLevelChanges& changes)
{
    constexpr int NoSaveAndNoPause = 0x30000;
    constexpr char DelayTag = '\x01';
    const auto send = [&](const QString& value) {
        return Connected<RemoteClient>().ZClientSendMessage(
            view.remote.serverConnection, ZSERV_MSG_SET_ALARM_SETTING,
            {.projectGuid = view.settings.serverGuid,
             .text = FormatStored("%d,%d,%d,%d\n%s\n%s\n%s\n", channel.number, level | NoSaveAndNoPause,
                                  changes.enabled ? int{*changes.enabled} : -1,
                                  changes.type ? static_cast<int>(*changes.type) : -1, value, GetCurrentUserName(),
                                  GetUserId())});
    };
    return send(changes.valueText.value_or(QString())) && (!changes.delayText || send(DelayTag + *changes.delayText));
}

/// The view goes on showing what holds on the server.
void Revert(CProject& view, Channel& channel, int level, const AlarmLevelSettings& former)
{
    const ConfigurationLock lock(view);
    AlarmLevelSettings& settings = channel.settings.levels[level];
    const AlarmLevelSettings refused = std::exchange(settings, former);
    ResolveAlarmReferences(channel, view);
    ChangeLevelInWorkingCopy(view, channel, level, refused);
}

void Announce(CProject& project, Channel& channel, int level)
{
    QueueLimitUpdate(project, channel, level, LimitUpdate::QueueOnly);
    NoteChangedAlarmLevel(project, channel.number, level);
}

/// False when the server was not reached.
bool Store(CProject& project)
{
    if (project.IsRemoteView())
        return Connected<RemoteClient>().ZClientSendMessage(project.remote.serverConnection, ZSERV_MSG_CONFIG_CHANGED,
                                                            {.projectGuid = project.settings.serverGuid});
    if (project.IsMeasuring() && !project.alarms.deviceUpdates.empty())
        UpdateDevices(project);
    SaveConfiguration(project);
    project.run.jobs.Set(ProjectJob::AlarmBandsChanged);
    return true;
}

/// False when the view's server was not reached; then the level stays as it was.
bool ChangeAndPassOn(CProject& project, Channel& channel, int level, const AlarmLevelChanges& wanted, bool& changed)
{
    const AlarmLevelSettings former = channel.settings.levels[level];
    QStringList lines = ChangeLevel(project, channel, level, wanted);
    if (lines.isEmpty())
        return true;
    if (!project.IsRemoteView()) {
        Announce(project, channel, level);
    } else if ((!changed && !AnswersNow(project)) || !SendToServer(project, channel, level, wanted)) {
        Revert(project, channel, level, former);
        return false;
    }
    // A service writes them into the same trail.
    if (project.IsRemoteView() && IsServiceClient())
        lines.clear();
    for (const QString& line : lines)
        TheAuditTrail().LogProjectAction(AuditAction::ProjectChanged, &project, {line});
    changed = true;
    return true;
}

} // namespace

bool ApplyOperatorAlarmChanges(CProject& project, std::span<const int> channelNumbers, AlarmBlockChanges changes)
{
    for (AlarmLevelChanges& level : changes) {
        if (!NormalizeText(project, level.valueText) || !NormalizeText(project, level.delayText))
            return false;
    }
    for (const int number : channelNumbers) {
        const Channel* channel = GetChannel(project, number);
        for (int level = 0; channel && level < std::ssize(changes); ++level) {
            if (LacksLimit(*channel, level, changes[level]))
                return false;
        }
    }
    bool changed = false;
    bool reached = true;
    for (const int number : channelNumbers) {
        Channel* channel = GetChannel(project, number);
        for (int level = 0; channel && reached && level < std::ssize(changes); ++level)
            reached = ChangeAndPassOn(project, *channel, level, changes[level], changed);
    }
    if (changed)
        reached &= Store(project);
    if (!reached)
        ServiceMessage(text::OperationFailed);
    return true;
}
