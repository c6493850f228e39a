#include "features/project_editor/device_tags.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/painted_waits.h"
#include "common/time/clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/model/channels/channel_ops.h"
#include "features/project_editor/grid_cells.h"

#include <set>

namespace {

/// Some drivers deliver the texts a moment after the command.
constexpr int SettleMilliseconds = 1000;

bool IsInScope(const ConfigSession& session, const Channel& channel, ChannelScope scope)
{
    return scope == ChannelScope::All || session.IsMarked(channel);
}

std::optional<ConfigColumn> TargetColumn(int target)
{
    if (target == TagManagement::TagColumn)
        return ConfigColumn::Tag;
    if (target == TagManagement::CommentColumn)
        return ConfigColumn::Comment;
    const int user = target - TagManagement::FirstUserColumn;
    return user >= 0 && user < UserColumnCount ? std::optional(ColumnOfUserColumn(user)) : std::nullopt;
}

} // namespace

void ReceiveDeviceTags(const ConfigSession& session, ChannelScope scope)
{
    // A device of this computer is not the server's device of the same name.
    if (session.remoteDevices)
        return ServiceMessageText("The devices of a server can only be asked for their settings at the server.");
    std::set<int> devices;
    for (const Channel& channel : session.Channels()) {
        const int index = FindDevice(channel.settings.deviceType, channel.settings.specifier);
        if (index >= 0 && IsInScope(session, channel, scope))
            devices.insert(index);
    }
    const WaitCursor waitCursor;
    const PaintedWaits waits("Get device settings");
    for (const int index : devices) {
        GetDevice(index).setupItems.clear();
        DeviceCommandBlock block(DEV_CMD_SETUP_ITEMS, index);
        block.parameter = session.editProject->settings.tagManagement.useLockedSetups;
        ProcessDeviceCommand(nullptr, block);
        if (waits.WasCancelled())
            return;
    }
    SleepMilliseconds(SettleMilliseconds);
}

void TakeDeviceTag(ConfigSession& session, Channel& channel)
{
    const DeviceInterfaceData* device = session.Describe(DeviceOf(channel));
    const std::optional<ConfigColumn> target = TargetColumn(session.editProject->settings.tagManagement.targetColumn);
    if (!device || !target)
        return;
    const int input = session.FindInput(*device, channel.settings.inputName);
    if (input >= 0 && input < device->setupItems.size())
        SetCellText(session, channel, *target, device->setupItems[input]);
}

void TakeDeviceTags(ConfigSession& session, ChannelScope scope)
{
    for (Channel& channel : session.Channels()) {
        if (IsInScope(session, channel, scope))
            TakeDeviceTag(session, channel);
    }
}

void TakeTagAfterChange(ConfigSession& session, Channel& channel, const std::function<void()>& change)
{
    const DeviceId device = DeviceOf(channel);
    const QString input = channel.settings.inputName;
    change();
    if (session.editProject->settings.tagManagement.updateAutomatically &&
        (DeviceOf(channel) != device || channel.settings.inputName != input))
        TakeDeviceTag(session, channel);
}
