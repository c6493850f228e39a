#include "engine/devices/commands/device_wide_commands.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/device_hooks.h"

namespace {

constexpr int DefaultUpperLimit = 100;

} // namespace

void UpdateAllDevices(DeviceScope scope)
{
    for (int index = 0; index < DeviceCount(); ++index) {
        if (scope == DeviceScope::NotInUse && IsDeviceInUse(index))
            continue;
        WriteTrace(GetDevice(index).name, "UpdateAllDevices");
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }
}

void KeepDeviceAlive(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (!device.inUse || device.lastAccessTime == 0 || (device.keepAliveFlag && device.requestBusy == 0))
        return;
    SendDeviceCommand(DEV_CMD_KEEP_ALIVE, index);
    device.lastAccessTime = static_cast<std::int64_t>(GetLocalTimeSeconds());
}

void NotifyImageReady(int index, int target)
{
    if (target < 0)
        return Connected<DeviceMeasurementHooks>().TriggerProjects(index);
    DeviceCommandBlock block(DEV_CMD_IMAGE_READY, target);
    block.parameter = index;
    ProcessDeviceCommand(nullptr, block);
}

void GetChannelRangeDefaults(int index, ChannelRange& range)
{
    DeviceCommandBlock block(DEV_CMD_GET_CHANNEL_RANGE, index);
    block.channelRange = &range;
    ProcessDeviceCommand(nullptr, block);
    if (block.handled && block.status != DEV_STATUS_EXCEPTION)
        return;
    range = {.width = GetDevice(index).channels,
             .height = 1,
             .bytesPerValue = 1,
             .valueEncoding = range.valueEncoding,
             .lowerLimit = 0,
             .upperLimit = DefaultUpperLimit};
}
