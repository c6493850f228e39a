#include "features/project_editor/block_operations.h"

#include "common/strings/characters.h"
#include "engine/project/model/channels/channel_ops.h"
#include "features/project_editor/device_tags.h"
#include "features/project_editor/grid_cells.h"

#include <algorithm>

namespace {

/// True when anything was written.
bool Apply(const AlarmLevelChanges& changes, AlarmLevelSettings& level)
{
    bool written = changes.log.has_value();
    const auto write = [&written](const auto& change, auto& setting) {
        if (change)
            setting = *change;
        written |= change.has_value();
    };
    write(changes.enabled, level.enabled);
    write(changes.type, level.type);
    write(changes.valueText, level.valueText);
    write(changes.colour, level.colour);
    write(changes.delayText, level.delayText);
    write(changes.hysteresis, level.hysteresis);
    write(changes.alarmGroups, level.alarmGroups);
    for (int slot = 0; slot < ActionsPerLevel; ++slot)
        write(changes.actions[slot], level.actions[slot]);
    if (changes.log)
        level.flags.Assign(ALARM_FLAG_LOG, *changes.log);
    return written;
}

std::vector<Channel*> MarkedBesides(const ConfigSession& session, const Channel& source)
{
    std::vector<Channel*> channels = session.MarkedChannels();
    std::erase(channels, &source);
    return channels;
}

} // namespace

ChannelOptions GetChannelOptions(const Channel& channel)
{
    const ChannelSettings& settings = channel.settings;
    return {settings.type, settings.integratorMaximum, settings.numberFormat, settings.sqlColumnName};
}

void SetChannelOptions(ConfigSession& session, Channel& channel, const ChannelOptions& options)
{
    ChannelSettings& settings = channel.settings;
    settings.type = options.type;
    settings.integratorMaximum = options.integratorMaximum;
    settings.numberFormat = options.numberFormat;
    settings.sqlColumnName = options.sqlColumnName;
    session.SetModified();
}

bool IsValidSqlColumnName(const QString& name)
{
    const auto isAllowed = [](QChar c) { return IsAsciiLetterOrDigit(c.unicode()) || c == u'_'; };
    return name.isEmpty() || (std::ranges::all_of(name, isAllowed) && !IsAsciiDigit(name.front().unicode()));
}

bool MayRunBlockOperation(const ConfigSession& session, ConfigColumn column)
{
    if (session.Channels().IsEmpty() || GetCellKind(session, column) == CellKind::Computed)
        return false;
    if (column == ConfigColumn::Device || column == ConfigColumn::Input)
        return session.mayEditBase && !session.document->HasRecordedData() && !session.assignmentLocked;
    return column == ConfigColumn::Alarm ? session.mayEditBase : MayEditColumn(session, column);
}

void SetMarkedDevices(ConfigSession& session, DeviceId device)
{
    if (session.Channels().IsEmpty() || !ValidateDeviceChange(session, device, session.Channels()[0]))
        return;
    for (Channel* channel : session.MarkedChannels())
        TakeTagAfterChange(session, *channel, [&] { SetChannelDevice(session, *channel, device); });
}

std::vector<DeviceId> GetMarkedDevices(const ConfigSession& session)
{
    std::vector<DeviceId> devices;
    for (const Channel* channel : session.MarkedChannels()) {
        const DeviceId device = DeviceOf(*channel);
        if (std::ranges::find(devices, device) == devices.end() && session.Describe(device))
            devices.push_back(device);
    }
    return devices;
}

void SetMarkedInputs(ConfigSession& session, DeviceId device, const QString& inputName)
{
    for (Channel* channel : session.MarkedChannels()) {
        if (DeviceOf(*channel) == device)
            TakeTagAfterChange(session, *channel,
                               [&] { SetCellText(session, *channel, ConfigColumn::Input, inputName); });
    }
}

void SetMarkedAlarmValues(ConfigSession& session, const AlarmBlockChanges& changes)
{
    for (Channel* channel : session.MarkedChannels()) {
        for (int level = 0; level < StandardLevelCount; ++level) {
            if (!Apply(changes[level], channel->settings.levels[level]))
                continue;
            UpdateLevelActionFlags(*channel, *session.editProject, level);
            session.SetModified();
        }
    }
}

void CopyAlarmsToMarked(ConfigSession& session, const Channel& source)
{
    for (Channel* channel : MarkedBesides(session, source)) {
        ChannelSettings& settings = channel->settings;
        for (int index = 0; index < AlarmLevelCount; ++index) {
            const std::uint32_t ownGroups = settings.levels[index].alarmGroups;
            settings.levels[index] = source.settings.levels[index];
            settings.levels[index].alarmGroups = ownGroups;
        }
        for (int slot = 0; slot < OutputsPerChannel; ++slot)
            settings.alarmAnalogOutputs[slot].outputName = source.settings.alarmAnalogOutputs[slot].outputName;
        session.SetModified();
    }
}

void CopyOutputsToMarked(ConfigSession& session, const Channel& source)
{
    for (Channel* channel : MarkedBesides(session, source)) {
        for (int slot = 0; slot < OutputsPerChannel; ++slot)
            channel->settings.outputs[slot].outputName = source.settings.outputs[slot].outputName;
        session.SetModified();
    }
}
