#include "engine/project/runtime/device_updates.h"

#include "common/busy.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/numbers/numeric.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/runtime/texts.h"
#include "engine/settings/messages/messages.h"

#include <QHash>

#include <algorithm>
#include <map>
#include <optional>
#include <tuple>

namespace {

constexpr int MaxDriverMessageLength = 500;

/// A level as the project wants it in its device.
struct WantedLevel {
    DeviceUpdateInfo update;
    bool limitValid = false;
    bool delayValid = false;

    bool IsValid() const { return limitValid && delayValid; }
};

bool IsDeviceLevel(const Channel& channel, int level)
{
    return IsConfiguredDevice(channel.run.deviceIndex) &&
           channel.settings.levels[level].flags.Has(ALARM_FLAG_SET_DEVICE);
}

WantedLevel EvaluateLevel(const CProject& project, const Channel& channel, int level)
{
    const AlarmLevelSettings& settings = channel.settings.levels[level];
    const AlarmValue limit = GetAlarmLimitValue(project, channel, level);
    const AlarmValue delay = GetAlarmLevelValue(project, channel, level);

    DeviceUpdateInfo update;
    update.deviceIndex = channel.run.deviceIndex;
    update.channelNumber = channel.number;
    update.deviceInput = channel.run.deviceInput;
    update.level = level;
    update.on = settings.enabled;
    update.alarmType = static_cast<int>(settings.type);
    update.limit = limit.value;
    update.delay = delay.value;
    update.hysteresis = settings.hysteresis;
    update.valueOnly = settings.flags.Has(ALARM_FLAG_SYNC_VALUE_ONLY);
    // One that is off needs neither.
    return {update, limit.valid, delay.valid || !settings.enabled};
}

bool IsSameSetting(const DeviceUpdateInfo& a, const DeviceUpdateInfo& b)
{
    if (!a.on || !b.on)
        return a.on == b.on;
    return a.alarmType == b.alarmType && IsNearlyEqualFloat(a.limit, b.limit) && IsNearlyEqualFloat(a.delay, b.delay) &&
           IsNearlyEqualFloat(a.hysteresis, b.hysteresis);
}

/// The first place of each name.
QHash<QString, int> IndexNames(const QStringList& names)
{
    QHash<QString, int> places;
    for (auto place = static_cast<int>(names.size()) - 1; place >= 0; --place)
        places.insert(names[place], place);
    return places;
}

void FindUnknownInputs(CProject& project)
{
    std::map<int, QHash<QString, int>> inputs;
    for (Channel& channel : project.channels) {
        const int device = channel.run.deviceIndex;
        if (!IsConfiguredDevice(device) || channel.run.deviceInput >= 0)
            continue;
        const auto [places, added] = inputs.try_emplace(device);
        if (added)
            places->second = IndexNames(GetDevice(device).channelNames);
        channel.run.deviceInput = places->second.value(channel.settings.inputName, -1);
    }
}

/// A level of a device's input.
using LevelKey = std::tuple<int, int, int>;

LevelKey KeyOf(const Channel& channel, int level)
{
    return {channel.run.deviceIndex, channel.run.deviceInput, level};
}

/// The list in the making, with a record for each key at most.
class UpdateList {
public:
    std::optional<DeviceUpdateInfo>& At(const LevelKey& key)
    {
        const auto [place, added] = m_places.try_emplace(key, m_records.size());
        if (added)
            m_records.emplace_back();
        return m_records[place->second];
    }

    void Remove(const LevelKey& key)
    {
        if (const auto place = m_places.find(key); place != m_places.end())
            m_records[place->second].reset();
    }

    std::vector<DeviceUpdateInfo> Records() const
    {
        std::vector<DeviceUpdateInfo> records;
        for (const std::optional<DeviceUpdateInfo>& record : m_records) {
            if (record)
                records.push_back(*record);
        }
        return records;
    }

private:
    std::map<LevelKey, std::size_t> m_places;
    std::vector<std::optional<DeviceUpdateInfo>> m_records;
};

/// Two channels may read one input; the one that does not own the level must not undo the other's record.
void DropReleasedLevels(UpdateList& list, const CProject& project)
{
    for (const Channel& channel : project.channels) {
        for (int level = 0; level < StandardLevelCount; ++level) {
            if (!IsDeviceLevel(channel, level))
                list.Remove(KeyOf(channel, level));
        }
    }
}

void LogDifferences(const CProject& project, const DeviceUpdateInfo& update, const ActingUser& user)
{
    const DeviceInterfaceData& device = GetDevice(update.deviceIndex);
    const auto log = [&](const Text& format, const auto&... values) {
        const QString line =
            Format(format, device.name, device.channelNames.value(update.deviceInput), update.level + 1, values...);
        TheAuditTrail().LogAction(AuditAction::DeviceAlarmChanged, project.files.path,
                                  {.text = line, .user = user.name, .userId = user.id});
    };
    if (!update.on) {
        log(text::DeviceAlarmSwitched, OnOffText(false), OnOffText(update.deviceOn));
        return;
    }

    const auto wanted = [](float value) { return Format("%g", value); };
    const auto held = [&](float value) { return update.deviceOn ? wanted(value) : QString(); };
    const QString heldType = update.deviceOn ? update.deviceTypeText : QString();
    if (!update.deviceOn || update.typeText != heldType || wanted(update.limit) != held(update.deviceLimit)) {
        log(text::DeviceAlarmValueChanged, OnOffText(true), OnOffText(update.deviceOn), update.typeText, heldType,
            wanted(update.limit), held(update.deviceLimit));
    }
    if (wanted(update.delay) != held(update.deviceDelay) ||
        wanted(update.hysteresis) != held(update.deviceHysteresis)) {
        log(text::DeviceAlarmDelayChanged, wanted(update.delay), held(update.deviceDelay), wanted(update.hysteresis),
            held(update.deviceHysteresis));
    }
}

/// False when the device's further records are not to be looked at.
bool ReportResult(const CProject& project, const DeviceUpdateInfo& update, const ActingUser& user)
{
    switch (update.status) {
    case DEV_STATUS_CONTINUE:
        LogDifferences(project, update, user);
        return true;
    case DEV_STATUS_ERROR:
        AddDeviceMessage(MessageKind::DeviceNotReady, {}, update.deviceIndex);
        return false;
    case DEV_STATUS_EXCEPTION:
        AddDeviceMessage(MessageKind::DeviceSettingError,
                         Format("<%s> %s: %03d -> %s", GetFileBaseName(project.files.path).toUpper(), text::Channel,
                                update.channelNumber, update.message.left(MaxDriverMessageLength)),
                         update.deviceIndex);
        return true;
    case DEV_STATUS_STOP:
        AddDeviceMessage(MessageKind::DeviceSettingError, GetDevice(update.deviceIndex).name, update.deviceIndex);
        return false;
    default:
        return true;
    }
}

/// Takes the device's records out of the list, the last first.
std::vector<DeviceUpdateInfo> TakeUpdatesOf(std::vector<DeviceUpdateInfo>& list, int device)
{
    const auto isOfDevice = [device](const DeviceUpdateInfo& update) { return update.deviceIndex == device; };
    std::vector<DeviceUpdateInfo> updates;
    std::copy_if(list.rbegin(), list.rend(), std::back_inserter(updates), isOfDevice);
    std::erase_if(list, isOfDevice);
    return updates;
}

void SendUpdates(CProject& project, int device, std::vector<DeviceUpdateInfo>& updates, const ActingUser& user)
{
    WriteTrace({}, "Update Devices");
    for (DeviceUpdateInfo& update : updates) {
        if (!update.on)
            update.limit = 0;
        // What a driver cannot read back counts as unchanged.
        update.deviceOn = update.on;
        update.deviceTypeText = update.typeText;
        update.deviceLimit = update.limit;
        update.deviceDelay = update.delay;
        update.deviceHysteresis = update.hysteresis;
    }

    DeviceCommandBlock block(DEV_CMD_SET_DEVICE_PARAMETERS, device);
    block.deviceUpdates = &updates;
    ProcessDeviceCommand(&project, block);
    if (!block.handled || block.status == DEV_STATUS_EXCEPTION) {
        AddDeviceMessage(MessageKind::DeviceSettingError, GetDevice(device).name, device);
        return;
    }
    for (const DeviceUpdateInfo& update : updates) {
        if (!ReportResult(project, update, user))
            break;
    }
}

/// What the level's limit comes from has no value yet, so that the device cannot be told now.
void SendWhenKnown(AlarmLevelState& state)
{
    state.limit = state.sentLimit = ValueNotSet;
}

/// Notes the evaluated values as sent, and tells whether they had moved.
bool TakeMovedValues(AlarmLevelState& state)
{
    if (IsNearlyEqualFloat(state.limit, state.sentLimit) && IsNearlyEqualFloat(state.delay, state.sentHysteresis))
        return false;
    state.sentLimit = state.limit;
    state.sentHysteresis = state.delay;
    return true;
}

void QueueMovedLevels(CProject& project)
{
    const std::scoped_lock lock(project.history.lock, ChannelAlarmLock());
    for (Channel& channel : project.channels) {
        for (int level = 0; level < StandardLevelCount; ++level) {
            if (!channel.settings.levels[level].enabled || !IsDeviceLevel(channel, level))
                continue;
            const WantedLevel wanted = EvaluateLevel(project, channel, level);
            if (wanted.IsValid() && TakeMovedValues(channel.run.levels[level]))
                project.alarms.deviceUpdates.push_back(wanted.update);
        }
    }
}

} // namespace

void UpdateSetDeviceFlag(CProject& project)
{
    const auto setsDeviceAlarms = [](const Channel& channel) {
        return std::ranges::any_of(
            std::span(channel.settings.levels).first(StandardLevelCount),
            [](const AlarmLevelSettings& level) { return level.flags.Has(ALARM_FLAG_SET_DEVICE); });
    };
    project.run.condition.Assign(ProjectState::SetsDeviceAlarms,
                                 std::ranges::any_of(project.channels, setsDeviceAlarms));
}

std::vector<DeviceUpdateInfo> ListDeviceLevels(const CProject& project)
{
    const std::scoped_lock lock(project.history.lock);
    UpdateList list;
    for (const Channel& channel : project.channels) {
        for (int level = 0; level < StandardLevelCount; ++level) {
            if (!IsDeviceLevel(channel, level) || IsDeviceSuspended(channel.run.deviceIndex))
                continue;
            if (const WantedLevel wanted = EvaluateLevel(project, channel, level); wanted.IsValid())
                list.At(KeyOf(channel, level)) = wanted.update;
        }
    }
    return list.Records();
}

void MakeDeviceUpdateInfo(CProject& project, const std::vector<DeviceUpdateInfo>& inDevices)
{
    const std::scoped_lock lock(project.history.lock, ChannelAlarmLock());
    FindUnknownInputs(project);
    UpdateList list;
    for (const DeviceUpdateInfo& level : inDevices)
        list.At({level.deviceIndex, level.deviceInput, level.level}) = level;
    UpdateList before = list;
    DropReleasedLevels(list, project);

    for (Channel& channel : project.channels) {
        for (int level = 0; level < StandardLevelCount; ++level) {
            if (!IsDeviceLevel(channel, level))
                continue;
            const LevelKey key = KeyOf(channel, level);
            const WantedLevel wanted = EvaluateLevel(project, channel, level);
            const std::optional<DeviceUpdateInfo>& sent = before.At(key);
            if (wanted.IsValid() && !(sent && IsSameSetting(*sent, wanted.update)))
                list.At(key) = wanted.update;
            else
                list.Remove(key);
            if (!wanted.IsValid())
                SendWhenKnown(channel.run.levels[level]);
        }
    }
    project.alarms.deviceUpdates = list.Records();
}

void UpdateDevices(CProject& project, MessageWindow* progress, const ActingUser& user)
{
    std::vector<DeviceUpdateInfo> waiting = std::exchange(project.alarms.deviceUpdates, {});
    if (waiting.empty())
        return;

    Guarded("CProject::UpdateDevices", [&] {
        std::optional<WaitCursor> cursor;
        std::optional<MessageWindow> ownWindow;
        if (!progress) {
            cursor.emplace();
            progress = &ownWindow.emplace(text::ZelkServiceMessage, text::SettingSetupParameters);
        }
        while (!waiting.empty()) {
            const int device = waiting.front().deviceIndex;
            std::vector<DeviceUpdateInfo> updates = TakeUpdatesOf(waiting, device);
            if (!IsConfiguredDevice(device) || IsDeviceSuspended(device) || GetDevice(device).channelInfo.empty())
                continue;
            progress->SetText(Format("%s: %s", GetDevice(device).name, text::SettingSetupParameters));
            SendUpdates(project, device, updates, user);
        }
    });
}

void QueueLimitUpdate(CProject& project, Channel& channel, int level, LimitUpdate mode, const ActingUser& user)
{
    if (level < 0 || level >= StandardLevelCount || !IsDeviceLevel(channel, level))
        return;
    {
        const std::scoped_lock lock(project.history.lock, ChannelAlarmLock());
        const WantedLevel wanted = EvaluateLevel(project, channel, level);
        if (wanted.IsValid())
            project.alarms.deviceUpdates.push_back(wanted.update);
        else
            SendWhenKnown(channel.run.levels[level]);
    }
    if (mode == LimitUpdate::SendNow)
        UpdateDevices(project, nullptr, user);
}

void SendVariableLimitsToDevices(CProject& project)
{
    QueueMovedLevels(project);
    UpdateDevices(project);
}
