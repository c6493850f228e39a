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
void SetChannels(int index, KeyChannels channels)
{
    DeviceInterfaceData& device = GetDevice(index);
    device.channels = static_cast<int>(channels.size());
    KeyDriver::SettingsOf(device).Set(std::move(channels));
}

void MakeChannelTable(const DriverState& device)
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
    SetChannels(index, channels);
    if (changed && TheAuditTrail().IsActive())
        ArchiveSetupData(index, FormatKeyChannels(channels), true);
}

DriverAnswer KeyDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().channels = KeyChannelList::DefaultCount;
    call.ChangeSettings().interfaceType = InterfaceType::NOPORT;
    call.ChangeSettings().address = 1;
    call.ChangeSettings().timeout = 1;
    return DriverWithSettings::SetDefaults(call);
}

/// Also during a measurement: this is how the service gets the values that were entered on the desktop.
DriverAnswer KeyDriver::ReadLocalConfig(const DriverCall& call)
{
    SetChannels(call.index, ParseKeyChannels(call.block.bytes));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KeyDriver::GetChannelNames(const DriverCall& call)
{
    QStringList names;
    for (const KDChannelInfo& channel : SettingsOf(call.own).Get())
        names += channel.name;
    call.own.channelNames = names;
    call.own.busyWaitTimeout = BusyWaitSeconds;
    call.own.suspendSupported = true;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KeyDriver::GetDeviceInfo(const DriverCall& call)
{
    if (!call.device.deviceInfoRead)
        MakeChannelTable(call.own);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KeyDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    if (call.device.channelInfo.empty())
        MakeChannelTable(call.own);
    return OpenWithScanRecords(call);
}

DriverAnswer KeyDriver::GetData(const DriverCall& call)
{
    if (call.device.pollStep == ScanDelivered)
        return DEV_STATUS_CONTINUE;
    const ScanRecord record = GetScanRecord(call.own, 0);
    SetScanTime(record, call.device.requestTime);
    SettingsOf(call.own).WriteScanValues(record, call.device.scanChannelCount);
    call.own.scanCount = 1;
    call.own.pollStep = ScanDelivered;
    return DEV_STATUS_DONE;
}

DriverAnswer KeyDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer KeyDriver::TypeCommand(DeviceCommandBlock& block)
{
    return ShowSetupWithoutDevice(block);
}
