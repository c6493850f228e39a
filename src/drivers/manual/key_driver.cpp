#include "drivers/manual/key_driver.h"

#include "drivers/kit/device_channels.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/setup_data.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/table/device_table.h"

#include <algorithm>

namespace {

constexpr float BusyWaitSeconds = 5;

/// In place, since a measurement may be polling the list.
void SetChannels(DeviceInterfaceData& device, KeyChannels channels)
{
    device.channels = static_cast<int>(channels.size());
    KeyDriver::SettingsOf(device).Set(std::move(channels));
}

void MakeChannelTable(DeviceInterfaceData& device)
{
    device.lastStatus = DEV_STATUS_CONTINUE;
    device.channelInfo.clear();
    for (const KDChannelInfo& channel : KeyDriver::SettingsOf(device).Get())
        device.channelInfo.push_back(MakeChannelInfo(channel.name, channel.unit));
}

bool LookAlike(const KDChannelInfo& first, const KDChannelInfo& second)
{
    return first.name == second.name && first.unit == second.unit && first.value == second.value;
}

} // namespace

void KeyDriver::StoreEditedChannels(int index, KeyChannels channels)
{
    DeviceInterfaceData& device = GetDevice(index);
    NameUnnamedChannels(channels);
    const bool changed = !std::ranges::equal(channels, SettingsOf(device).Get(), LookAlike);
    SetChannels(device, channels);
    if (changed && TheAuditTrail().IsActive())
        ArchiveSetupData(index, FormatKeyChannels(channels), true);
}

DriverAnswer KeyDriver::SetDefaults(const DriverCall& call)
{
    call.device.channels = KeyChannelList::DefaultCount;
    call.device.interfaceType = InterfaceType::NOPORT;
    call.device.address = 1;
    call.device.timeout = 1;
    return DriverWithSettings::SetDefaults(call);
}

/// Also during a measurement: this is how the service gets the values that were entered on the desktop.
DriverAnswer KeyDriver::ReadLocalConfig(const DriverCall& call)
{
    SetChannels(call.device, ParseKeyChannels(call.block.bytes));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KeyDriver::GetChannelNames(const DriverCall& call)
{
    QStringList names;
    for (const KDChannelInfo& channel : SettingsOf(call.device).Get())
        names += channel.name;
    call.device.channelNames = names;
    call.device.busyWaitTimeout = BusyWaitSeconds;
    call.device.suspendSupported = true;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KeyDriver::GetDeviceInfo(const DriverCall& call)
{
    if (!call.device.deviceInfoRead)
        MakeChannelTable(call.device);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KeyDriver::PrepareMeasurement(const DriverCall& call)
{
    DeviceInterfaceData& device = call.device;
    if (device.openState != OpenState::Closed && !device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    if (device.channelInfo.empty())
        MakeChannelTable(device);
    return OpenWithScanRecords(call);
}

DriverAnswer KeyDriver::GetData(const DriverCall& call)
{
    DeviceInterfaceData& device = call.device;
    if (device.pollStep == ScanDelivered)
        return DEV_STATUS_CONTINUE;
    const ScanRecord record = GetScanRecord(device, 0);
    SetScanTime(record, device.requestTime);
    SettingsOf(device).WriteScanValues(record, device.scanChannelCount);
    device.scanCount = 1;
    device.pollStep = ScanDelivered;
    return DEV_STATUS_DONE;
}

DriverAnswer KeyDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer KeyDriver::OtherCommand(DeviceCommandBlock& block)
{
    if (block.code != DEV_CMD_SETUP_EDIT || block.deviceIndex >= 0)
        return NotHandled;
    // A setup file can be shown without a device; the record only tells the type.
    DeviceInterfaceData none;
    none.type = DeviceType::KEYDRV;
    return RunDriverDialog({NoDevice, none, block});
}
