#include "drivers/manual/key_driver.h"

#include "drivers/kit/device_channels.h"
#include "drivers/kit/driver_dialogs.h"
#include "drivers/kit/setup_data.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/table/device_table.h"

#include <algorithm>

namespace {

constexpr float BusyWaitSeconds = 5;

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

void KeyDriver::StoreEditedChannels(int index, KeyChannels channels, const KeyChannels& shown)
{
    DeviceInterfaceData& device = GetDevice(index);
    KeyChannelList& list = SettingsOf(device);
    const KeyChannels before = list.Get();
    NameUnnamedChannels(channels);
    device.channels = static_cast<int>(channels.size());
    list.SetEdited(std::move(channels), shown);
    const KeyChannels now = list.Get();
    if (!std::ranges::equal(now, before, LookAlike) && TheAuditTrail().IsActive())
        ArchiveSetupData(index, FormatKeyChannels(now), true);
}

DriverAnswer KeyDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().channels = KeyChannelList::DefaultCount;
    call.ChangeSettings().interfaceType = InterfaceType::NOPORT;
    call.ChangeSettings().address = 1;
    call.ChangeSettings().timeout = 1;
    return DriverWithSettings::SetDefaults(call);
}

/// Also during a measurement, and then in place: this is how the service gets the values that were entered on the
/// desktop.
DriverAnswer KeyDriver::ReadLocalConfig(const DriverCall& call)
{
    if (call.device.inUse)
        SettingsOf(call.own).SetFromChangedFile(ParseKeyChannels(call.block.bytes));
    else
        DriverWithSettings::ReadLocalConfig(call);
    call.ChangeSettings().channels = static_cast<int>(SettingsOf(call.own).Get().size());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KeyDriver::GetChannelNames(const DriverCall& call)
{
    QStringList names;
    for (const KDChannelInfo& channel : SettingsOf(call.own).Get())
        names += channel.name;
    call.own.channelNames = names;
    call.own.busyWaitTimeout = BusyWaitSeconds;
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
