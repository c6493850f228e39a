#include "drivers/kit/device_channels.h"

#include "engine/acquisition/engine/zel.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/scan_record.h"
#include "engine/settings/messages/messages.h"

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
    return DEV_STATUS_CONTINUE;
}

void MakeNumberedChannelTable(const DriverCall& call, const DeviceChannelInfo& model)
{
    call.own.lastStatus = DEV_STATUS_CONTINUE;
    call.own.channelInfo.assign(std::max(call.device.channels, 0), model);
    for (int channel = 0; channel < call.device.channels; ++channel)
        call.own.channelInfo[channel].name = QString::number(channel + 1);
}

bool KeepsChannelTable(const DriverCall& call, const std::vector<DeviceChannelInfo>& listed)
{
    const auto scaleOf = [](const DeviceChannelInfo& channel) {
        return std::tie(channel.name, channel.used, channel.decimals, channel.unit, channel.description);
    };
    return KeepsSetup(call, std::ranges::equal(listed, call.device.channelInfo, {}, scaleOf, scaleOf));
}

bool KeepsWholeChannelTable(const DriverCall& call, const std::vector<DeviceChannelInfo>& listed)
{
    const auto allOf = [](const DeviceChannelInfo& channel) {
        return std::tie(channel.name, channel.kind, channel.used, channel.decimals, channel.unit, channel.factor,
                        channel.rawLow, channel.rawHigh, channel.scaledLow, channel.scaledHigh);
    };
    return KeepsSetup(call, std::ranges::equal(listed, call.device.channelInfo, {}, allOf, allOf));
}

bool KeepsSetup(const DriverCall& call, bool isSame)
{
    if (!isSame && call.block.parameter == ComparesOnly)
        call.block.status = DEV_STATUS_CONFIG_DIFFERS;
    else if (!isSame && !TheEngine().channelsUnknown[call.index].exchange(true))
        AddDeviceMessage(MessageKind::DeviceConfigurationReadError, "the channels have been set up anew", call.index);
    return isSame;
}

void MakeScanRecords(const DriverCall& call, const ScanRoom& room)
{
    DeviceScans& scans = call.own;
    AllocateScanRecords(scans, room.channels.value_or(call.device.channels), room.records);
    if (!room.alarmWords)
        return;
    scans.statusBytesPerScan = scans.scanChannelCount * static_cast<int>(sizeof(std::uint16_t));
    scans.scanStatusValues.resize(static_cast<std::size_t>(scans.scanChannelCount) * std::max(room.records, 1));
}

DeviceStatus OpenWithScanRecords(const DriverCall& call, const ScanRoom& room)
{
    if (OpenDevice(call.index, OpenForMeasurement) != OpenResult::Ok)
        return DEV_STATUS_ERROR;
    // A pause that began in an earlier measurement is of no concern to this connection.
    GetDevice(call.index).reconnectFailTime = 0;
    MakeScanRecords(call, room);
    return DEV_STATUS_CONTINUE;
}

DeviceStatus CloseAndFreeScanRecords(const DriverCall& call)
{
    CloseDevice(call.index, {.force = true});
    FreeScanRecords(call.own);
    call.own.driverRuntime.reset();
    return DEV_STATUS_CONTINUE;
}
