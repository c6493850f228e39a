#include "drivers/kit/device_channels.h"

#include "engine/devices/connection/device_connection.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/scan_record.h"

DeviceChannelInfo MakeChannelInfo(const QString& name, const QString& unit)
{
    DeviceChannelInfo info;
    info.name = name.left(MaxChannelTextLength);
    info.unit = unit.left(MaxChannelTextLength);
    return info;
}

DeviceStatus PublishNumberedChannels(const DriverCall& call)
{
    SetDefaultChannelNames(call.index, call.device.channels);
    call.device.suspendSupported = true;
    return DEV_STATUS_CONTINUE;
}

void MakeNumberedChannelTable(DeviceInterfaceData& device, const DeviceChannelInfo& model)
{
    device.lastStatus = DEV_STATUS_CONTINUE;
    device.channelInfo.assign(std::max(device.channels, 0), model);
    for (int channel = 0; channel < device.channels; ++channel)
        device.channelInfo[channel].name = QString::number(channel + 1);
}

DeviceStatus OpenWithScanRecords(const DriverCall& call, int capacity)
{
    if (OpenDevice(call.index, OpenForMeasurement) != OpenResult::Ok)
        return DEV_STATUS_ERROR;
    // A pause that began in an earlier measurement is of no concern to this connection.
    call.device.reconnectFailTime = 0;
    AllocateScanRecords(call.device, call.device.channels, capacity);
    return DEV_STATUS_CONTINUE;
}

DeviceStatus CloseAndFreeScanRecords(const DriverCall& call)
{
    CloseDevice(call.index, {.force = true});
    FreeScanRecords(call.device);
    call.device.driverRuntime.reset();
    return DEV_STATUS_CONTINUE;
}
