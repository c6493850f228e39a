#include "features/alarms/operator_changes.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/strings/stored_text.h"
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

/// The server saves once, after the last of them.
void SendToServer(const CProject& view, const Channel& channel, int level, const AlarmLevelChanges& changes)
{
    constexpr int NoSaveAndNoPause = 0x30000;
    constexpr char DelayTag = '\x01';
    const auto send = [&](const QString& value) {
        Connected<RemoteClient>().ZClientSendMessage(
            view.remote.serverConnection, ZSERV_MSG_SET_ALARM_SETTING,
            {.projectGuid = view.settings.serverGuid,
             .text = FormatStored("%d,%d,%d,%d\n%s\n%s\n%s\n", channel.number, level | NoSaveAndNoPause,
                                  changes.enabled ? int{*changes.enabled} : -1,
                                  changes.type ? static_cast<int>(*changes.type) : -1, value, GetCurrentUserName(),
                                  GetUserId())});
    };
    send(changes.valueText.value_or(QString()));
    if (changes.delayText)
        send(DelayTag + *changes.delayText);
}

void Announce(CProject& project, const Channel& channel, int level)
{
    QueueLimitUpdate(project, channel, level, LimitUpdate::QueueOnly);
    if (!HasConnectedClients(project))
        return;
    const std::scoped_lock lock(AlarmChangeLock());
    project.alarms.changedLevels.push_back({channel.number, level});
}

void Store(CProject& project)
{
    if (project.IsRemoteView()) {
        Connected<RemoteClient>().ZClientSendMessage(project.remote.serverConnection, ZSERV_MSG_CONFIG_CHANGED,
                                                     {.projectGuid = project.settings.serverGuid});
        return;
    }
    if (project.IsMeasuring() && !project.alarms.deviceUpdates.empty())
        UpdateDevices(project);
    SaveConfiguration(project);
    project.run.jobs.Set(ProjectJob::AlarmBandsChanged);
}

} // namespace

bool ApplyOperatorAlarmChanges(CProject& project, std::span<const int> channelNumbers, AlarmBlockChanges changes)
{
    for (AlarmLevelChanges& level : changes) {
        if (!NormalizeText(project, level.valueText) || !NormalizeText(project, level.delayText))
            return false;
    }
    bool changed = false;
    for (const int number : channelNumbers) {
        Channel* channel = GetChannel(project, number);
        for (int level = 0; channel && level < std::ssize(changes); ++level) {
            const QStringList lines = ChangeLevel(project, *channel, level, changes[level]);
            for (const QString& line : lines)
                TheAuditTrail().LogProjectAction(AuditAction::ProjectChanged, &project, {line});
            if (!lines.isEmpty() && project.IsRemoteView())
                SendToServer(project, *channel, level, changes[level]);
            else if (!lines.isEmpty())
                Announce(project, *channel, level);
            changed |= !lines.isEmpty();
        }
    }
    if (changed)
        Store(project);
    return true;
}
